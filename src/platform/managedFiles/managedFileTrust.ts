import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { runWindowsSystemTool, WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS } from "../windowsSystem.ts";
import { type AccessEntry, ADMINISTRATORS_SID, LOCAL_SYSTEM_SID, parseSddl } from "./securityDescriptors.ts";
import { isListedWithOwner, parseIcaclsAccountNames, parseIcaclsSaveFile } from "./windowsToolOutput.ts";

const logger = createLogger("servers/managedFileTrust");

const TRUSTED_INSTALLER_SID = "S-1-5-80-956008885-3418522649-1831038044-1853292631-2271478464";
const TRUSTED_WINDOWS_OWNER_SIDS = [LOCAL_SYSTEM_SID, ADMINISTRATORS_SID, TRUSTED_INSTALLER_SID];

/** Rights to write, append or delete, or to change extended attributes, the DACL or the owner. */
const UNTRUSTED_FILE_WRITE_RIGHTS = 0x500d_0016;
/**
 * Rights to delete the file or the folder, or to change the folder's DACL or owner. Creating other files
 * there, which all users may do, is harmless.
 */
const UNTRUSTED_FOLDER_WRITE_RIGHTS = 0x100d_0040;

const MIN_POWERSHELL_FALLBACK_MS = 1000;
const INBOX_TOOL_TIMEOUT_MS = 2000;
const TOOL_OUTPUT_LIMIT_BYTES = 262_144;

/** Paths are passed in environment variables, never interpolated into the command. */
const POWERSHELL_SCRIPT = [
  "$ErrorActionPreference = 'Stop'",
  "(Get-Acl -LiteralPath $env:ZORBEL_MANAGED_SERVERS_FILE).Sddl",
  "(Get-Acl -LiteralPath $env:ZORBEL_MANAGED_SERVERS_FOLDER).Sddl",
].join("\n");

interface ObjectSecurity {
  readonly ownerTrusted: boolean;
  readonly entries: readonly AccessEntry[];
}

interface Security {
  readonly file: ObjectSecurity;
  readonly folder: ObjectSecurity;
}

const isTrustedAccount = (sid: string) => TRUSTED_WINDOWS_OWNER_SIDS.includes(sid);

/** True if only the system and administrators can change the file. False if that can't be determined. */
export async function isWindowsManagedFileTrusted(file: string): Promise<boolean> {
  const security = await readSecurity(file, path.dirname(file));
  return (
    security !== undefined &&
    isTrustedObject(security.file, UNTRUSTED_FILE_WRITE_RIGHTS) &&
    isTrustedObject(security.folder, UNTRUSTED_FOLDER_WRITE_RIGHTS)
  );
}

function isTrustedObject({ ownerTrusted, entries }: ObjectSecurity, writeRights: number): boolean {
  const isHarmless = ({ allow, inheritOnly, sid, rights }: AccessEntry) =>
    !allow || inheritOnly || isTrustedAccount(sid) || (rights & writeRights) === 0;
  return ownerTrusted && entries.every(isHarmless);
}

/**
 * Tries icacls first. PowerShell needs only one call, but takes seconds to start and some companies block it.
 */
async function readSecurity(file: string, folder: string): Promise<Security | undefined> {
  const deadline = performance.now() + WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS;
  try {
    return await readSecurityWithIcacls(file, folder);
  } catch (error) {
    logger.info(
      "icacls could not read the managed configuration ACL; trying PowerShell",
      errorLogFields(error),
    );
  }
  const timeLeft = Math.floor(deadline - performance.now());
  if (timeLeft < MIN_POWERSHELL_FALLBACK_MS) {
    logger.warn("Could not verify the managed workspace configuration owner in time");
    return undefined;
  }
  try {
    return await readSecurityWithPowerShell(file, folder, timeLeft);
  } catch (error) {
    logger.warn("Could not verify the managed workspace configuration owner", errorLogFields(error));
    return undefined;
  }
}

function runInboxTool(name: string, args: readonly string[], windowsVerbatimArguments = false) {
  const limits = { timeout: INBOX_TOOL_TIMEOUT_MS, maxBuffer: TOOL_OUTPUT_LIMIT_BYTES };
  return runWindowsSystemTool(name, args, { ...limits, windowsVerbatimArguments });
}

async function readSecurityWithIcacls(file: string, folder: string): Promise<Security> {
  // cmd.exe interprets these characters even inside a quoted path.
  if (/["%]/.test(folder)) throw new Error("Unsupported managed configuration path");
  const scratch = await mkdtemp(path.join(tmpdir(), "zorbel-acl-"));
  const readings = [
    readAccessList(file, scratch),
    readAccessList(folder, scratch),
    readIcaclsAccountNames(file),
    readIcaclsAccountNames(folder),
    runInboxTool("cmd.exe", ["/d", "/v:off", "/c", `dir /a /q "${folder}"`], true),
  ] as const;
  try {
    const [fileEntries, folderEntries, fileNames, folderNames, listing] = await Promise.all(readings);
    const owners = [
      ...pickTrustedNames(fileNames, fileEntries),
      ...pickTrustedNames(folderNames, folderEntries),
    ];
    return {
      file: { ownerTrusted: isListedWithOwner(listing, path.basename(file), owners), entries: fileEntries },
      folder: { ownerTrusted: isListedWithOwner(listing, ".", owners), entries: folderEntries },
    };
  } finally {
    // If one command failed, the others may still be writing to the scratch directory.
    await Promise.allSettled(readings);
    await rm(scratch, { recursive: true, force: true }).catch(() => {});
  }
}

async function readAccessList(target: string, scratch: string): Promise<readonly AccessEntry[]> {
  const saveFile = path.join(scratch, `${path.basename(target)}.acl`);
  await runInboxTool("icacls.exe", [target, "/save", saveFile, "/q"]);
  return parseIcaclsSaveFile(await readFile(saveFile));
}

async function readIcaclsAccountNames(target: string): Promise<string[]> {
  // icacls echoes the path in the console's code page, where only ASCII is sure to survive.
  if (!/^[ -~]+$/.test(target)) return [];
  return parseIcaclsAccountNames(target, await runInboxTool("icacls.exe", [target]));
}

/** icacls prints account names and `icacls /save` writes SIDs, in the same order, so pair them by index. */
function pickTrustedNames(names: readonly string[], entries: readonly AccessEntry[]): string[] {
  if (names.length !== entries.length) return [];
  return names.filter((name, index) => name.includes("\\") && isTrustedAccount(entries[index]!.sid));
}

async function readSecurityWithPowerShell(file: string, folder: string, timeout: number): Promise<Security> {
  const output = await runWindowsSystemTool(
    "powershell.exe",
    ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", POWERSHELL_SCRIPT],
    {
      timeout,
      maxBuffer: TOOL_OUTPUT_LIMIT_BYTES,
      env: { ZORBEL_MANAGED_SERVERS_FILE: file, ZORBEL_MANAGED_SERVERS_FOLDER: folder },
    },
  );
  const [ofFile = "", ofFolder = ""] = output.split("\n").filter((line) => line.trim() !== "");
  return { file: toObjectSecurity(ofFile), folder: toObjectSecurity(ofFolder) };
}

function toObjectSecurity(descriptor: string): ObjectSecurity {
  const { owner, entries } = parseSddl(descriptor);
  if (!owner || !entries) throw new Error("Unreadable security descriptor");
  return { ownerTrusted: isTrustedAccount(owner), entries };
}
