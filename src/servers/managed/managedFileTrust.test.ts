import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { AS_INSTALLED, type PlayedMachine, writeWindowsTools } from "../../testing/testWindowsTools.ts";
import { isWindowsManagedFileTrusted } from "./managedFileTrust.ts";
import { parseSddl } from "./securityDescriptors.ts";
import { isListedWithOwner } from "./windowsToolOutput.ts";

const tools = mkdtempSync(join(tmpdir(), "zorbel-tools-"));
after(() => rmSync(tools, { recursive: true }));
process.env.PATH = tools;
process.env.TMPDIR = tools;

function isTrustedOn(changes: Partial<PlayedMachine>, file = "/ProgramData/Zorbel/servers.json") {
  writeWindowsTools(tools, { ...AS_INSTALLED, ...changes });
  return isWindowsManagedFileTrusted(file);
}

const adding = (object: "file" | "folder", entry: string) => ({
  [object]: { ...AS_INSTALLED[object], entries: AS_INSTALLED[object].entries + entry },
});

const MACHINES: [string, Partial<PlayedMachine>, boolean][] = [
  ["as an administrator leaves it", {}, true],
  ["everybody may write the file", adding("file", "(A;;FW;;;WD)"), false],
  ["everybody is forbidden to", adding("file", "(D;;FW;;;WD)"), true],
  ["users may delete what is in the folder", adding("folder", "(A;;DT;;;BU)"), false],
  ["users get all rights in new files only", adding("folder", "(A;OIIO;GA;;;BU)"), true],
  ["users get all rights in the folder, too", adding("folder", "(A;CIOI;GA;;;BU)"), false],
  ["the file is a user's", { file: { ...AS_INSTALLED.file, owner: "BU" } }, false],
  ["the folder is a user's", { folder: { ...AS_INSTALLED.folder, owner: "BU" } }, false],
  ["the file has no access list", { file: { owner: "BA", entries: "NO_ACCESS_CONTROL" } }, false],
];

for (const broken of ["powershell", "icacls"]) {
  test(`only administrators may be able to change the file, on a machine where ${broken} fails`, async () => {
    for (const [name, changes, isTrusted] of MACHINES) {
      assert.equal(await isTrustedOn({ ...changes, [broken]: "fails" }), isTrusted, name);
    }
  });
}

test("a tool that hangs is ended, leaves nothing behind, and PowerShell is asked instead", async () => {
  assert.equal(await isTrustedOn({ icacls: "hangs" }), true);
  assert.deepEqual(
    readdirSync(tools).filter((name) => name.startsWith("zorbel-acl-")),
    [],
  );
});

test("the file is refused when nothing tells in time who may write it", async (t) => {
  assert.equal(await isTrustedOn({ icacls: "fails", powershell: "fails" }), false);
  const late = isTrustedOn({ icacls: "fails" });
  const now = performance.now();
  t.mock.method(performance, "now", () => now + 4100);
  assert.equal(await late, false);
});

test("a path that means something to the command interpreter never reaches it", async () => {
  for (const folder of ['/a" & calc & "', "/%COMSPEC%"]) {
    assert.equal(await isTrustedOn({ powershell: "fails" }, `${folder}/Zorbel/servers.json`), false);
  }
});

test("a descriptor is read whole or not at all", () => {
  assert.deepEqual(parseSddl("O:S-1-5-21-1-500G:BAD:PAI(A;;GRGX;;;BA)S:(AU;SA;FA;;;WD)\r\n"), {
    owner: "S-1-5-21-1-500",
    entries: [{ allow: true, inheritOnly: false, sid: "S-1-5-32-544", rights: 0xa000_0000 }],
  });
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

test("no other row of a listing speaks for the file", () => {
  const owners = ["BUILTIN\\Administrators"];
  const rows = [
    "BUILTIN\\Administrators old servers.json",
    "BUILTIN\\ servers.json",
    "BUILTIN\\Users servers.json",
  ];
  for (const row of rows)
    assert.equal(isListedWithOwner(`10:00 81 ${row}`, "servers.json", owners), false, row);
});
