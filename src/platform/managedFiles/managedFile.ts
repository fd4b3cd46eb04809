import { lstat } from "node:fs/promises";
import path from "node:path";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { packagedBuildInformation, packageJsonInformation } from "../packageInformation.ts";
import { findTrustedFiles } from "./managedFileTrust.ts";

/** Each file's subject in the log, and the logger of the code that reads it. */
const MANAGED_FILES = {
  "servers.json": { subject: "workspace", logger: createLogger("servers/main") },
  "update.json": { subject: "update", logger: createLogger("updates") },
};

const FILE_NAMES = Object.keys(MANAGED_FILES) as (keyof typeof MANAGED_FILES)[];

/** Allows an attempt 80 seconds, and 16 minutes until the next. */
const MAX_PATIENCE = 16;

/** By folder. Both files are needed at start-up, so they share one check. */
const usableFiles = new Map<string, Promise<readonly string[]>>();

/**
 * Finds a file with which an administrator configures Zorbel for all users of this machine. Resolves to
 * undefined if it is missing or untrusted. On Windows this can take minutes, so nothing that the user waits for
 * may depend on it.
 */
export async function findManagedFile(name: keyof typeof MANAGED_FILES): Promise<string | undefined> {
  const folder = getManagedFolder();
  if (!folder) return undefined;
  const files = usableFiles.get(folder) ?? findUsableFiles(folder);
  usableFiles.set(folder, files);
  const file = path.join(folder, name);
  return (await files).includes(file) ? file : undefined;
}

/**
 * On Windows any user can create the folder, so the files' permissions are checked. On a busy machine that can time
 * out. It is then repeated, with more time for each attempt: without an answer, neither using nor ignoring the files
 * would be safe.
 */
async function findUsableFiles(folder: string): Promise<readonly string[]> {
  for (let patience = 1; ; patience = Math.min(2 * patience, MAX_PATIENCE)) {
    const files = await findExistingFiles(folder);
    if (process.platform !== "win32" || files.length === 0) return files;
    const trustedFiles = await findTrustedFiles(folder, files, patience);
    if (trustedFiles) {
      for (const name of FILE_NAMES) {
        const file = path.join(folder, name);
        if (!files.includes(file) || trustedFiles.includes(file)) continue;
        const { subject, logger } = MANAGED_FILES[name];
        logger.warn(`Ignored a managed ${subject} configuration that a non-administrator can write`, file);
      }
      return trustedFiles;
    }
    const delay = patience * MS_PER_MINUTE;
    await new Promise((resolve) => setTimeout(resolve, delay).unref());
  }
}

async function findExistingFiles(folder: string): Promise<string[]> {
  const files = FILE_NAMES.map((name) => path.join(folder, name));
  const outcomes = await Promise.allSettled(files.map((file) => lstat(file)));
  return files.filter((_file, index) => outcomes[index]!.status === "fulfilled");
}

function getManagedFolder(): string | undefined {
  const { productName } = packageJsonInformation;
  const { ProgramData } = process.env;
  switch (process.platform) {
    case "darwin":
      return path.join("/Library/Preferences", productName);
    case "win32":
      return ProgramData ? path.join(ProgramData, productName) : undefined;
    case "linux":
      return path.join("/etc", packagedBuildInformation.linuxExecutableName);
    default:
      return undefined;
  }
}
