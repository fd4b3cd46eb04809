import fs from "node:fs";
import path from "node:path";
import { getErrorCode } from "../../lang/values.shared.ts";
import { USER_ONLY_FILE_MODE } from "./fileModes.ts";
import { renameSyncWithRetry } from "./renameWithRetry.ts";

/** Whenever the process or the machine stops, the file holds the old text or the new one, for this user alone. */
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

/** A file that is not there counts as removed. */
export function removeDurably(filePath: string): void {
  try {
    fs.unlinkSync(filePath);
  } catch (error) {
    if (getErrorCode(error) === "ENOENT") return;
    throw error;
  }
  fsyncParentDirectorySync(filePath);
}

/** A file's name, and its removal, are on the disk only once its directory is. Windows cannot be asked for that. */
export function fsyncParentDirectorySync(filePath: string): void {
  if (process.platform !== "win32") withOpenFile(path.dirname(filePath), "r", fs.fsyncSync);
}

export function fsyncFileSync(filePath: string): void {
  withOpenFile(filePath, "r+", fs.fsyncSync);
}

function writeNewFile(filePath: string, text: string): void {
  withOpenFile(filePath, "wx", (file) => {
    fs.writeFileSync(file, text);
    // The mode that it was created with has been through the process's mask.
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
    // It is not there, or the next attempt to create it will say what is wrong.
  }
}
