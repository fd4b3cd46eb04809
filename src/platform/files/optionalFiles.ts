import { readFile } from "node:fs/promises";
import type * as z from "zod/mini";
import { getErrorCode, tryParseJson } from "../../lang/values.shared.ts";

/** Rethrows any error but "no such file", for use with `catch`. */
export function ignoreMissing(error: unknown): undefined {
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
