import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  AS_INSTALLED,
  type FakeMachine,
  writeWindowsTools,
} from "../../testing/nativePrograms/testWindowsTools.ts";
import { findTrustedFiles } from "./managedFileTrust.ts";
import { parseSddl } from "./securityDescriptors.ts";
import { isListedWithOwner } from "./windowsToolOutput.ts";

const tools = mkdtempSync(join(tmpdir(), "zorbel-tools-"));
after(() => rmSync(tools, { recursive: true }));
process.env.PATH = tools;
process.env.TMPDIR = tools;

/** Waits long enough for tools that start slowly, unless a test lets one hang. */
const PATIENCE = 10;

function findTrustedOn(changes: Partial<FakeMachine>, folder = "/ProgramData/Zorbel") {
  writeWindowsTools(tools, { ...AS_INSTALLED, ...changes });
  return findTrustedFiles(folder, FILES, changes.icacls === "hangs" ? 1 : PATIENCE);
}

const FILES = ["/ProgramData/Zorbel/servers.json", "/ProgramData/Zorbel/update.json"];

const adding = (object: "file" | "folder", entry: string) => ({
  [object]: { ...AS_INSTALLED[object], entries: AS_INSTALLED[object].entries + entry },
});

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
  test(`trusts the files only if administrators alone can change them, when ${broken} fails`, async () => {
    for (const [name, changes, isTrusted] of MACHINES) {
      const trusted = await findTrustedOn({ ...changes, [broken]: "fails" });
      assert.deepEqual(trusted, isTrusted ? FILES : [], name);
    }
  });

  test(`trusts one file if another user has locked the other, when ${broken} fails`, async () => {
    const trusted = await findTrustedOn({ lockedFile: "servers.json", [broken]: "fails" });
    assert.deepEqual(trusted, FILES.slice(1));
  });
}

test("kills a hung icacls, removes its temporary files and falls back to PowerShell", async () => {
  assert.deepEqual(await findTrustedOn({ icacls: "hangs" }), FILES);
  while (readdirSync(tools).some((name) => name.startsWith("zorbel-acl-"))) await nextTurn();
});

test("tells a failed check from one that Windows did not answer in time", async (t) => {
  assert.deepEqual(await findTrustedOn({ icacls: "fails", powershell: "fails" }), []);
  assert.equal(await findTrustedOn({ icacls: "hangs", powershell: "fails" }), undefined);
  const late = findTrustedOn({ icacls: "fails" });
  const now = performance.now();
  t.mock.method(performance, "now", () => now + PATIENCE * 5000 - 900);
  assert.equal(await late, undefined);
});

test("never passes a path with shell metacharacters to cmd.exe", async () => {
  for (const folder of ['/a" & calc & "', "/%COMSPEC%"]) {
    assert.deepEqual(await findTrustedOn({ powershell: "fails" }, folder), []);
  }
});

test("parses an SDDL descriptor, and rejects the whole DACL if one entry is unreadable", () => {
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

test("ignores dir rows for another file name or owner", () => {
  const owners = ["BUILTIN\\Administrators"];
  const rows = [
    "BUILTIN\\Administrators old servers.json",
    "BUILTIN\\ servers.json",
    "BUILTIN\\Users servers.json",
  ];
  for (const row of rows)
    assert.equal(isListedWithOwner(`10:00 81 ${row}`, "servers.json", owners), false, row);
});
