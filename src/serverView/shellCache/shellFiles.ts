import { randomBytes } from "node:crypto";
import type { Dirent } from "node:fs";
import { access, mkdir, readdir, readFile, rename, rm, stat, statfs, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type * as z from "zod/mini";
import { getErrorCode, tryParseJson } from "../../lang/values.shared.ts";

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
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

export function writeJsonAtomic(target: string, value: unknown): Promise<void> {
  return writeFileAtomic(target, JSON.stringify(value));
}

function ignoreMissing(error: unknown): undefined {
  if (getErrorCode(error) !== "ENOENT") throw error;
}

/** Returns undefined for a missing or invalid file. Throws other read errors, which may be temporary. */
export async function readJsonValidated<Value>(
  path: string,
  schema: z.ZodMiniType<Value>,
): Promise<Value | undefined> {
  const text = await readFile(path, "utf8").catch(ignoreMissing);
  return text === undefined ? undefined : schema.safeParse(tryParseJson(text)).data;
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

export async function freeDiskBytes(path: string): Promise<number | undefined> {
  const volume = await statfs(path).catch(() => undefined);
  return volume && volume.bavail * volume.bsize;
}

export function removeDirectory(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 2 });
}
