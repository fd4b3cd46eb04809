import fs from "node:fs";
import path from "node:path";
import { getErrorCode } from "../../lang/values.shared.ts";
import { USER_ONLY_FILE_MODE } from "./fileModes.ts";
import { renameSyncWithRetry } from "./renameWithRetry.ts";

/** Writes an owner-only file. After a crash or power loss it contains either the old text or the new. */
export function writeAtomically(filePath: string, text: string): void {
  const temporaryPath = `${filePath}.tmp`;
  fs.mkdirSync(path.dirname(filePath), { recursive: true, mode: 0o700 });
  removeBestEffort(temporaryPath);
  try {
    writeNewFile(temporaryPath, text);
    renameSyncWithRetry(temporaryPath, filePath);
    fsyncParentDirectorySync(filePath);
    fsyncFileSync(filePath);
  } finally {
    removeBestEffort(temporaryPath);
  }
}

/** Deletes a file and syncs its directory. Does nothing if the file does not exist. */
export function removeDurably(filePath: string): void {
  try {
    fs.unlinkSync(filePath);
  } catch (error) {
    if (getErrorCode(error) === "ENOENT") return;
    throw error;
  }
  fsyncParentDirectorySync(filePath);
}

/** Makes a rename or deletion durable. Skipped on Windows, which cannot fsync a directory. */
export function fsyncParentDirectorySync(filePath: string): void {
  if (process.platform !== "win32") withOpenFile(path.dirname(filePath), "r", fs.fsyncSync);
}

export function fsyncFileSync(filePath: string): void {
  withOpenFile(filePath, "r+", fs.fsyncSync);
}

/** Creates and syncs an owner-only file. Throws if it already exists. */
export function writeNewFile(filePath: string, text: string): void {
  withOpenFile(filePath, "wx", (file) => {
    fs.writeFileSync(file, text);
    // The mode passed to `open` was filtered by the umask.
    fs.fchmodSync(file, USER_ONLY_FILE_MODE);
    fs.fsyncSync(file);
  });
}

function withOpenFile(filePath: string, flags: string, use: (file: number) => void): void {
  const file = fs.openSync(filePath, flags, USER_ONLY_FILE_MODE);
  try {
    use(file);
  } finally {
    fs.closeSync(file);
  }
}

function removeBestEffort(filePath: string): void {
  try {
    fs.unlinkSync(filePath);
  } catch {
    // Either the file does not exist, or the next attempt to create it will report the problem.
  }
}
