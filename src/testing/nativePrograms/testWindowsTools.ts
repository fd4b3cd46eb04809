import fs from "node:fs";
import path from "node:path";
import { getWindowsSystemToolPath } from "../../platform/windowsSystem.ts";

type Account = keyof typeof NAMES;

/** Owner and ACL of one file or folder. */
interface FakeSecurity {
  readonly owner: Account;
  /** Access control entries in SDDL syntax. */
  readonly entries: string;
}

export interface FakeMachine {
  readonly file: FakeSecurity;
  readonly folder: FakeSecurity;
  readonly icacls?: "fails" | "hangs";
  readonly powershell?: "fails";
}

/** Account names on a German Windows, where the `dir` listing truncates the Administrators group's name. */
const NAMES = {
  SY: "NT-AUTORITÄT\\SYSTEM",
  BA: "VORDEFINIERT\\Administratoren",
  BU: "VORDEFINIERT\\Benutzer",
  WD: "Jeder",
  CO: "ERSTELLER-BESITZER",
};

/** Inherited permissions of a folder that an administrator created under ProgramData, and of a file in it. */
export const AS_INSTALLED: FakeMachine = {
  file: { owner: "BA", entries: "(A;ID;FA;;;SY)(A;ID;FA;;;BA)(A;ID;0x1200a9;;;BU)" },
  folder: {
    owner: "SY",
    entries:
      "(A;OICIID;FA;;;SY)(A;OICIID;FA;;;BA)(A;OICIIOID;GA;;;CO)(A;OICIID;0x1200a9;;;BU)(A;CIID;DCLCRPCR;;;BU)",
  },
};

const toLines = (...lines: string[]) => `${lines.join("\r\n")}\r\n`;

function describeForIcacls(object: "file" | "folder", { entries }: FakeSecurity): Record<string, Buffer> {
  const accounts = [...entries.matchAll(/(..)\)/g)].map(([, alias]) => `${NAMES[alias as Account]}:(F)`);
  return {
    [`${object}.acl`]: Buffer.from(toLines(object, `D:AI${entries}`), "utf16le"),
    [`${object}.names`]: Buffer.from(toLines(accounts.join("\r\n     "), "", "Verarbeitet: 1"), "latin1"),
  };
}

function describe({ file, folder }: FakeMachine): Record<string, Buffer | string> {
  const row = (size: string, owner: Account, name: string) =>
    `26.12.2026  10:00    ${size} ${NAMES[owner].slice(0, 22).padEnd(23)}${name}`;
  const rows = [
    row("<DIR>", folder.owner, "."),
    row("<DIR>", "SY", ".."),
    row("81", file.owner, "servers.json"),
  ];
  return {
    ...describeForIcacls("file", file),
    ...describeForIcacls("folder", folder),
    listing: Buffer.from(toLines(...rows), "latin1"),
    descriptors: toLines("", ...[file, folder].map(({ owner, entries }) => `O:${owner}G:SYD:AI${entries}`)),
  };
}

const FAILURE_COMMANDS = { fails: "exit 5", hangs: "exec /bin/sleep 60", none: "" };

/**
 * Writes fake icacls, cmd and PowerShell scripts that report the permissions of `machine`. Outside Windows, a
 * tool's backslash path is a plain file name that is looked up in PATH, so PATH must include `folder`.
 */
export function writeWindowsTools(folder: string, machine: FakeMachine): void {
  for (const [name, output] of Object.entries(describe(machine)))
    fs.writeFileSync(path.join(folder, name), output);
  const scripts = {
    "icacls.exe": `${FAILURE_COMMANDS[machine.icacls ?? "none"]}
      case "$1" in *.json) object=file ;; *) object=folder ;; esac
      if [ "$2" = /save ]; then /bin/cp $object.acl "$3"; else printf "%s " "$1"; /bin/cat $object.names; fi`,
    "cmd.exe": "/bin/cat listing",
    "powershell.exe": `${FAILURE_COMMANDS[machine.powershell ?? "none"]}
      [ -n "$ZORBEL_MANAGED_SERVERS_FILE" ] && /bin/cat descriptors`,
  };
  for (const [name, script] of Object.entries(scripts)) {
    const tool = path.join(folder, getWindowsSystemToolPath(name));
    fs.writeFileSync(tool, `#!/bin/sh\ncd '${folder}'\n${script}\n`, { mode: 0o755 });
  }
}
