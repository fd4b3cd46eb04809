import { execFile } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { isRecord, tryParseJson } from "../../lang/values.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";

const logger = createLogger("windows-helper");

const WINDOWS_HELPER_FILE_NAME = "zorbel-helper.exe";
const HELPER_TIMEOUT_MS = 3000;
const HELPER_MAX_OUTPUT_BYTES = 4 * 1024 * 1024;
const HELPER_FAILURE_BACKOFF_MS = 10 * MS_PER_MINUTE;

/** All fields except `status` depend on the command and must be validated by the caller. */
export type WindowsHelperAnswer = Readonly<Record<string, unknown>> & { readonly status: "ok" };

let resolvedPath: string | null | undefined;

/** Returns the helper's path (cached), or null if there is none and the built-in fallbacks must be used. */
export function getWindowsHelperPath(): string | null {
  if (resolvedPath === undefined) resolvedPath = process.platform === "win32" ? findHelper() : null;
  return resolvedPath;
}

function findHelper(): string | null {
  const folder = app.isPackaged
    ? process.resourcesPath
    : path.join(app.getAppPath(), "build", "windows-helper", process.arch);
  const helper = path.join(folder, WINDOWS_HELPER_FILE_NAME);
  if (fs.existsSync(helper)) return helper;
  logger.warn("zorbel-helper.exe is missing; using the built-in fallbacks");
  return null;
}

const retryAfterMsByCommand = new Map<string, number>();

/** Suspends a command for `HELPER_FAILURE_BACKOFF_MS`. Call it when an "ok" response turns out unusable. */
export function backOffWindowsHelperCommand(command: string): void {
  retryAfterMsByCommand.set(command, Date.now() + HELPER_FAILURE_BACKOFF_MS);
}

/** Runs a helper command. Never rejects: returns undefined on failure, and the caller uses its fallback. */
export async function runWindowsHelper(args: readonly string[]): Promise<WindowsHelperAnswer | undefined> {
  const [command = ""] = args;
  const helper = getWindowsHelperPath();
  if (!helper || Date.now() < (retryAfterMsByCommand.get(command) ?? 0)) return undefined;
  try {
    return parseAnswer(await run(helper, args));
  } catch (error) {
    backOffWindowsHelperCommand(command);
    logger.warn("zorbel-helper failed; using the built-in fallback for a while", {
      command,
      ...errorLogFields(error),
    });
    return undefined;
  }
}

function run(helper: string, args: readonly string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = {
      encoding: "utf8",
      killSignal: "SIGKILL",
      maxBuffer: HELPER_MAX_OUTPUT_BYTES,
      timeout: HELPER_TIMEOUT_MS,
      windowsHide: true,
    } as const;
    execFile(helper, args, options, (error, output) => (error ? reject(error) : resolve(output)));
  });
}

function parseAnswer(output: string): WindowsHelperAnswer {
  const answer = tryParseJson(output);
  if (!isRecord(answer) || answer.status !== "ok") throw new Error("The helper gave no answer");
  return answer as WindowsHelperAnswer;
}
