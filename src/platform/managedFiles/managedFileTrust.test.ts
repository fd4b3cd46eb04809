/*
 * Runs the trust check for managed files against fake Windows tools in a temporary folder, which
 * is the whole PATH. Each case describes a machine by how it differs from the installed state. The
 * table runs once with PowerShell failing and once with icacls failing, so both ways of reading
 * permissions must reach the same verdict. The last two tests call the parsers directly.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import {
  AS_INSTALLED,
  type FakeMachine,
  writeWindowsTools,
} from "../../testing/nativePrograms/testWindowsTools.ts";
import { isWindowsManagedFileTrusted } from "./managedFileTrust.ts";
import { parseSddl } from "./securityDescriptors.ts";
import { isListedWithOwner } from "./windowsToolOutput.ts";

const tools = mkdtempSync(join(tmpdir(), "zorbel-tools-"));
after(() => rmSync(tools, { recursive: true }));
process.env.PATH = tools;
// Puts the scratch folders of the icacls route here as well, where a test looks for leftovers.
process.env.TMPDIR = tools;

function isTrustedOn(changes: Partial<FakeMachine>, file = "/ProgramData/Zorbel/servers.json") {
  writeWindowsTools(tools, { ...AS_INSTALLED, ...changes });
  return isWindowsManagedFileTrusted(file);
}

const adding = (object: "file" | "folder", entry: string) => ({
  [object]: { ...AS_INSTALLED[object], entries: AS_INSTALLED[object].entries + entry },
});

/**
 * The last element is the expected verdict. For example, FW is 0x120116 and shares the bits 0x16
 * with the rights that are forbidden on the file, so granting it to Everyone makes the file
 * untrusted.
 */
const MACHINES: [string, Partial<FakeMachine>, boolean][] = [
  ["default permissions", {}, true],
  ["Everyone may write the file", adding("file", "(A;;FW;;;WD)"), false],
  ["Everyone is denied write access", adding("file", "(D;;FW;;;WD)"), true],
  ["users may delete the folder's children", adding("folder", "(A;;DT;;;BU)"), false],
  ["users get all rights in new files only", adding("folder", "(A;OIIO;GA;;;BU)"), true],
  ["users get all rights in the folder, too", adding("folder", "(A;CIOI;GA;;;BU)"), false],
  ["the file is owned by Users", { file: { ...AS_INSTALLED.file, owner: "BU" } }, false],
  ["the folder is owned by Users", { folder: { ...AS_INSTALLED.folder, owner: "BU" } }, false],
  ["the file has no DACL", { file: { owner: "BA", entries: "NO_ACCESS_CONTROL" } }, false],
];

for (const broken of ["powershell", "icacls"]) {
  test(`trusts the file only if administrators alone can change it, when ${broken} fails`, async () => {
    for (const [name, changes, isTrusted] of MACHINES) {
      // Awaited one at a time, because the machines share one tools folder.
      assert.equal(await isTrustedOn({ ...changes, [broken]: "fails" }), isTrusted, name);
    }
  });
}

test("kills a hung icacls, removes its temporary files and falls back to PowerShell", async () => {
  assert.equal(await isTrustedOn({ icacls: "hangs" }), true);
  assert.deepEqual(
    readdirSync(tools).filter((name) => name.startsWith("zorbel-acl-")),
    [],
  );
});

test("distrusts the file when its ACL can't be read in time", async (t) => {
  assert.equal(await isTrustedOn({ icacls: "fails", powershell: "fails" }), false);
  // The deadline is computed before this call first yields, so moving the clock afterwards uses up
  // the time for the fallback. PowerShell would work on this machine, so false comes from the
  // deadline.
  const late = isTrustedOn({ icacls: "fails" });
  const now = performance.now();
  t.mock.method(performance, "now", () => now + 4100);
  assert.equal(await late, false);
});

test("never passes a path with shell metacharacters to cmd.exe", async () => {
  // A quote would end the quoted argument, and cmd.exe expands %NAME% even inside quotes. With
  // PowerShell failing, refusing such a folder leaves no reading, hence false.
  for (const folder of ['/a" & calc & "', "/%COMSPEC%"]) {
    assert.equal(await isTrustedOn({ powershell: "fails" }, `${folder}/Zorbel/servers.json`), false);
  }
});

test("parses an SDDL descriptor, and rejects the whole DACL if one entry is unreadable", () => {
  // GR and GX combine to 0x80000000 | 0x20000000 = 0xa0000000, which must come out unsigned. The
  // group, the DACL flags and the audit entry after "S:" are dropped.
  assert.deepEqual(parseSddl("O:S-1-5-21-1-500G:BAD:PAI(A;;GRGX;;;BA)S:(AU;SA;FA;;;WD)\r\n"), {
    owner: "S-1-5-21-1-500",
    entries: [{ allow: true, inheritOnly: false, sid: "S-1-5-32-544", rights: 0xa000_0000 }],
  });
  // In order: an unknown right, a stray letter, no rights, no account, a nested condition and a
  // missing parenthesis. The valid SY entry before each shows that nothing is salvaged.
  const unreadable = [
    "(A;;KA;;;BU)",
    "(A;;FAF;;;BU)",
    "(A;;;;;BU)",
    "(A;;FA;;;)",
    "(XA;;FA;;;BU;(x))",
    "(A;;FA;;;BU",
  ];
  for (const entry of unreadable) assert.equal(parseSddl(`O:BAD:(A;;FA;;;SY)${entry}`).entries, null, entry);
});

test("ignores dir rows for another file name or owner", () => {
  const owners = ["BUILTIN\\Administrators"];
  // The first row has a longer file name with the same ending, the second a cut-off owner, the
  // third a different owner.
  const rows = [
    "BUILTIN\\Administrators old servers.json",
    "BUILTIN\\ servers.json",
    "BUILTIN\\Users servers.json",
  ];
  for (const row of rows)
    assert.equal(isListedWithOwner(`10:00 81 ${row}`, "servers.json", owners), false, row);
});
