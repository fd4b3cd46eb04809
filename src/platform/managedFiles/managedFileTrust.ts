import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import {
  runWindowsSystemTool,
  type ToolLimits,
  WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS,
} from "../windowsSystem.ts";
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

/**
 * Prints one line for each path. The paths are passed in an environment variable, never interpolated into the
 * command, and cannot contain the separator.
 */
const POWERSHELL_SCRIPT = `
foreach ($path in $env:ZORBEL_MANAGED_PATHS -split '\\|') {
  try { (Get-Acl -LiteralPath $path -ErrorAction Stop).Sddl } catch { 'unreadable' }
}`;

interface ObjectSecurity {
  readonly ownerTrusted: boolean;
  readonly entries: readonly AccessEntry[];
}

/** Undefined for a path whose security descriptor is unreadable. */
type Readings = readonly (ObjectSecurity | undefined)[];

const isTrustedAccount = (sid: string) => TRUSTED_WINDOWS_OWNER_SIDS.includes(sid);

/**
 * Returns those of the folder's files that only the system and administrators can change. Resolves to undefined if
 * Windows has not answered in time, which happens on a busy machine. `patience` multiplies the time limits.
 */
export async function findTrustedFiles(
  folder: string,
  files: readonly string[],
  patience = 1,
): Promise<readonly string[] | undefined> {
  const readings = await readSecurity([folder, ...files], patience);
  if (!readings) return undefined;
  const [ofFolder, ...ofFiles] = readings;
  if (!isTrustedObject(ofFolder, UNTRUSTED_FOLDER_WRITE_RIGHTS)) return [];
  return files.filter((_file, index) => isTrustedObject(ofFiles[index], UNTRUSTED_FILE_WRITE_RIGHTS));
}

function isTrustedObject(security: ObjectSecurity | undefined, writeRights: number): boolean {
  const isHarmless = ({ allow, inheritOnly, sid, rights }: AccessEntry) =>
    !allow || inheritOnly || isTrustedAccount(sid) || (rights & writeRights) === 0;
  return security ? security.ownerTrusted && security.entries.every(isHarmless) : false;
}

/**
 * Tries icacls first. PowerShell needs only one call, but takes seconds to start and some companies block it.
 * The first path is the folder of the others.
 */
async function readSecurity(paths: readonly string[], patience: number): Promise<Readings | undefined> {
  const deadline = performance.now() + patience * WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS;
  const outcomes = await Promise.allSettled(readSecurityWithIcacls(paths, patience * INBOX_TOOL_TIMEOUT_MS));
  const readings = outcomes.map((outcome) => (outcome.status === "fulfilled" ? outcome.value : undefined));
  const errors = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? [outcome.reason] : []));
  if (errors.length === 0) return readings;
  logger.info(
    "icacls could not read the managed configuration ACL; trying PowerShell",
    errorLogFields(errors[0]),
  );
  const timeLeft = Math.floor(deadline - performance.now());
  if (timeLeft < MIN_POWERSHELL_FALLBACK_MS) {
    logger.warn("Could not verify the managed workspace configuration owner in time");
    return undefined;
  }
  try {
    const answers = await readSecurityWithPowerShell(paths, timeLeft);
    return readings.map((reading, index) => reading ?? answers[index]);
  } catch (error) {
    logger.warn("Could not verify the managed workspace configuration owner", errorLogFields(error));
    return [...errors, error].some(isTimeout) ? undefined : readings;
  }
}

/** `execFile` sets `killed` if the process exceeded its timeout. */
const isTimeout = (error: unknown) => error instanceof Error && "killed" in error && error.killed === true;

/** Settles each path on its own: any user may add a file that others cannot read, and it must not matter. */
function readSecurityWithIcacls(paths: readonly string[], timeout: number): Promise<ObjectSecurity>[] {
  const limits = { timeout, maxBuffer: TOOL_OUTPUT_LIMIT_BYTES };
  const listing = listFolder(paths[0]!, limits);
  const accessLists = paths.map((target) => readAccessList(target, limits));
  return paths.map(async (target, index) => {
    const [rows, own, ofFolder] = await Promise.all([listing, accessLists[index]!, accessLists[0]!]);
    const owners = [...own.trustedNames, ...ofFolder.trustedNames];
    const name = index === 0 ? "." : path.basename(target);
    return { ownerTrusted: isListedWithOwner(rows, name, owners), entries: own.entries };
  });
}

async function listFolder(folder: string, limits: ToolLimits): Promise<string> {
  // cmd.exe interprets these characters even inside a quoted path.
  if (/["%]/.test(folder)) throw new Error("Unsupported managed configuration path");
  const args = ["/d", "/v:off", "/c", `dir /a /q "${folder}"`];
  return runWindowsSystemTool("cmd.exe", args, { ...limits, windowsVerbatimArguments: true });
}

async function readAccessList(target: string, limits: ToolLimits) {
  const [entries, names] = await Promise.all([
    readAccessEntries(target, limits),
    readIcaclsAccountNames(target, limits),
  ]);
  return { entries, trustedNames: pickTrustedNames(names, entries) };
}

async function readAccessEntries(target: string, limits: ToolLimits): Promise<readonly AccessEntry[]> {
  const scratch = await mkdtemp(path.join(tmpdir(), "zorbel-acl-"));
  try {
    const saveFile = path.join(scratch, `${path.basename(target)}.acl`);
    await runWindowsSystemTool("icacls.exe", [target, "/save", saveFile, "/q"], limits);
    return parseIcaclsSaveFile(await readFile(saveFile));
  } finally {
    await rm(scratch, { recursive: true, force: true }).catch(() => {});
  }
}

async function readIcaclsAccountNames(target: string, limits: ToolLimits): Promise<string[]> {
  // icacls echoes the path in the console's code page, where only ASCII is sure to survive.
  if (!/^[ -~]+$/.test(target)) return [];
  return parseIcaclsAccountNames(target, await runWindowsSystemTool("icacls.exe", [target], limits));
}

/** icacls prints account names and `icacls /save` writes SIDs, in the same order, so pair them by index. */
function pickTrustedNames(names: readonly string[], entries: readonly AccessEntry[]): string[] {
  if (names.length !== entries.length) return [];
  return names.filter((name, index) => name.includes("\\") && isTrustedAccount(entries[index]!.sid));
}

async function readSecurityWithPowerShell(paths: readonly string[], timeout: number): Promise<Readings> {
  const output = await runWindowsSystemTool(
    "powershell.exe",
    ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", POWERSHELL_SCRIPT],
    { timeout, maxBuffer: TOOL_OUTPUT_LIMIT_BYTES, env: { ZORBEL_MANAGED_PATHS: paths.join("|") } },
  );
  const lines = output.split("\n").filter((line) => line.trim() !== "");
  if (lines.length !== paths.length) throw new Error("Unexpected PowerShell output");
  return lines.map((descriptor) => {
    const { owner, entries } = parseSddl(descriptor);
    return owner && entries ? { ownerTrusted: isTrustedAccount(owner), entries } : undefined;
  });
}
