/*
 * Tests for write and search permission, which creating files in a folder requires, and treats any
 * error as false.
 */
import fs from "node:fs";

export function isWritableFolder(folder: string): boolean {
  try {
    fs.accessSync(folder, fs.constants.W_OK | fs.constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
