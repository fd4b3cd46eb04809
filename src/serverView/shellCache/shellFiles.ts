import { randomBytes } from "node:crypto";
import type { Dirent } from "node:fs";
import { access, mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ignoreMissing } from "../../platform/files/optionalFiles.ts";
import { renameWithRetry } from "../../platform/files/renameWithRetry.ts";

/**
 * Does not flush, unlike `writeAtomically`: a build has thousands of files, and every read checks the
 * recorded size, so a file torn by a power loss only counts as missing.
 */
export async function writeFileAtomic(target: string, data: Uint8Array | string): Promise<void> {
  const folder = dirname(target);
  const temporary = join(folder, `.${randomBytes(8).toString("hex")}.tmp`);
  await mkdir(folder, { recursive: true });
  try {
    await writeFile(temporary, data, { flag: "wx" });
    await renameWithRetry(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

export function writeJsonAtomic(target: string, value: unknown): Promise<void> {
  return writeFileAtomic(target, JSON.stringify(value));
}

/** Returns an empty list for a missing folder. */
export async function listDirectory(path: string): Promise<Dirent[]> {
  return (await readdir(path, { withFileTypes: true }).catch(ignoreMissing)) ?? [];
}

export async function fileSize(path: string): Promise<number | undefined> {
  return (await stat(path).catch(() => undefined))?.size;
}

export function pathExists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

export function removeDirectory(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 2 });
}
