import { lstat } from "node:fs/promises";
import path from "node:path";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { packagedBuildInformation, packageJsonInformation } from "../packageInformation.ts";
import { findTrustedFiles } from "./managedFileTrust.ts";

const logger = createLogger("servers/main");

const MANAGED_FILES = ["servers.json", "update.json"] as const;

/** Allows an attempt 80 seconds, and 16 minutes until the next. */
const MAX_PATIENCE = 16;

/** By folder. Both files are needed at start-up, so they share one check. */
const usableFiles = new Map<string, Promise<readonly string[]>>();

/**
 * Finds a file with which an administrator configures Zorbel for all users of this machine. Resolves to
 * undefined if it is missing or untrusted. On Windows this can take minutes, so nothing that the user waits for
 * may depend on it.
 */
export async function findManagedFile(name: (typeof MANAGED_FILES)[number]): Promise<string | undefined> {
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
      const ignored = files.filter((file) => !trustedFiles.includes(file));
      if (ignored.length > 0)
        logger.warn("Ignored a managed workspace configuration that a non-administrator can write", ignored);
      return trustedFiles;
    }
    const delay = patience * MS_PER_MINUTE;
    await new Promise((resolve) => setTimeout(resolve, delay).unref());
  }
}

async function findExistingFiles(folder: string): Promise<string[]> {
  const files = MANAGED_FILES.map((name) => path.join(folder, name));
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
