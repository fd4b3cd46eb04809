import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { app } from "electron";
import { MS_PER_HOUR, MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { getErrorCode, isRecord, tryParseJson } from "../../../lang/values.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { resolveNativeHelper } from "../../../platform/nativeHelpers/macHelper.ts";
import type { ActiveInputProcess } from "../detectedMeeting.ts";

/* The native helper that lists the processes with an active audio input on macOS. */

const logger = createLogger("external-meeting/detector");

const MIC_CHECK_TIMEOUT_MS = 3000;
export const MIC_CHECK_MAX_OUTPUT_BYTES = 262_144;
const MAX_ACTIVE_INPUT_PROCESSES = 128;
const MAX_PROCESS_NAME_LENGTH = 200;
const MAX_BUNDLE_IDENTIFIER_LENGTH = 255;
const COMPILE_RETRY_COOLDOWN_MS = 10 * MS_PER_MINUTE;
/** A machine without a compiler won't get one soon. */
const MISSING_COMPILER_COOLDOWN_MS = MS_PER_HOUR;

/** Other applications of the same maker, which may use the microphone for their own calls. */
const OWN_BUNDLE_PREFIXES = ["ai.palvix."];

/** Leaves out this application with all its processes. */
export const getOwnershipArguments = (): string[] => [
  "--exclude-process-tree-root",
  String(process.pid),
  ...OWN_BUNDLE_PREFIXES.flatMap((prefix) => ["--exclude-bundle-prefix", prefix]),
];

export interface MicCheckOutput {
  /** "unsupported" if this version of macOS cannot list them, "error" if the query failed. */
  readonly status: "ok" | "unsupported" | "error";
  readonly processes: readonly ActiveInputProcess[];
}

/** Returns undefined for an invalid answer. Invalid processes are left out. */
export function parseMicCheckOutput(text: string): MicCheckOutput | undefined {
  const answer = tryParseJson(text);
  if (!isRecord(answer) || answer.schemaVersion !== 1) return undefined;
  const { status, activeInputProcesses } = answer;
  if (status !== "ok" && status !== "unsupported" && status !== "error") return undefined;
  if (!Array.isArray(activeInputProcesses)) return undefined;
  const processes = activeInputProcesses.slice(0, MAX_ACTIVE_INPUT_PROCESSES).flatMap(parseProcess);
  return { status, processes };
}

const isPlainText = (value: unknown, maxLength: number): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= maxLength && !/[\0-\x1f\x7f]/.test(value);

function parseProcess(process: unknown): ActiveInputProcess[] {
  if (!isRecord(process)) return [];
  const { pid, name, bundleIdentifier = null } = process;
  const isValid =
    Number.isSafeInteger(pid) &&
    Number(pid) > 0 &&
    isPlainText(name, MAX_PROCESS_NAME_LENGTH) &&
    (bundleIdentifier === null || isPlainText(bundleIdentifier, MAX_BUNDLE_IDENTIFIER_LENGTH));
  if (!isValid) return [];
  return [{ pid: Number(pid), name, ...(bundleIdentifier !== null && { bundleIdentifier }) }];
}

/** Finds the helper program, which a development build has to compile first. */
export class MicCheckHelper {
  #path: Promise<string> | undefined;
  #retryAt = 0;

  ensureMicCheckBinary(): Promise<string> {
    if (Date.now() < this.#retryAt) {
      return Promise.reject(new Error("mic-check helper unavailable (compile backoff)"));
    }
    this.#path ??= resolveNativeHelper("mic-check", "micCheck").catch((error) => {
      this.#path = undefined;
      if (!app.isPackaged) {
        const isCompilerMissing = getErrorCode(error) === "ENOENT";
        this.#retryAt =
          Date.now() + (isCompilerMissing ? MISSING_COMPILER_COOLDOWN_MS : COMPILE_RETRY_COOLDOWN_MS);
      }
      logger.debug("Failed to prepare mic-check", errorLogFields(error));
      throw error;
    });
    return this.#path;
  }

  async run(args: readonly string[]): Promise<string> {
    const { stdout } = await promisify(execFile)(await this.ensureMicCheckBinary(), args, {
      encoding: "utf8",
      killSignal: "SIGKILL",
      timeout: MIC_CHECK_TIMEOUT_MS,
      maxBuffer: MIC_CHECK_MAX_OUTPUT_BYTES,
    });
    return stdout;
  }
}
