/*
 * Turns values into one redacted, timestamped line and passes it to the shared logger and, while
 * debugging is on, to a file of limited size. Each value becomes text, is redacted and is then cut
 * to length, before the values are joined. The file is created by the first line that needs it,
 * and its path is kept for the rest of the process. Failures to write it are reported to the
 * logger and not thrown.
 */
import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { stringifyValue } from "../../lang/errors.shared.ts";
import { truncateByCodePoint } from "../../lang/text.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { USER_ONLY_FILE_MODE } from "../../platform/files/fileModes.ts";

const logger = createLogger("palvix/audioCaptureWindow");

const MAX_CAPTURE_LOG_BYTES = 524_288;
const MAX_CAPTURE_LOG_LINE_CHARS = 16_384;
const MAX_CAPTURE_LOG_ARG_CHARS = 4096;
const TRUNCATION_MARK = "…[truncated]";

/**
 * Matched against property names. The words match anywhere, so `accessToken` counts, but `url`
 * must be the whole name or its ending after an underscore, as in `image_url`.
 */
const SENSITIVE_LOG_KEY =
  /token|authorization|cookie|meetinghash|userhash|userid|deviceid|groupid|^url$|_url$/i;

const SENSITIVE_LOG_TEXTS: readonly (readonly [secret: RegExp, replacement: string])[] = [
  [/(?<![\w-])[\w-]{10,}\.[\w-]{10,}\.[\w-]{10,}/g, "[REDACTED_JWT]"],
  [/\b(bearer\s+)[^\s"',;]+/gi, "$1[REDACTED]"],
  [/\b(wss?):\/\/[^\s"'<>]+/gi, "$1://[REDACTED]"],
  [/([?&](?:access_token|refresh_token|token|authorization|user_hash)=)[^&\s"'<>]*/gi, "$1[REDACTED]"],
  [
    /((?:accessToken|refreshToken|authorization|set-cookie|cookie|meetingHash|userHash|userId|deviceId|groupId)["']?\s*[:=]\s*["']?)[^"',}\s]+/gi,
    "$1[REDACTED]",
  ],
  [/\/Users\/[^/\s"']+/g, "~"],
  [/\b[a-z]:\\Users\\[^\\\s"']+/gi, "~"],
];

/** Turned on to find out why a user's audio was not captured. */
export function isCaptureDebugLoggingEnabled(): boolean {
  return process.env.ZORBEL_EXTERNAL_MEETING_DEBUG === "1";
}

/** Writes a debug line to the capture log. Does nothing unless debugging is on. */
export function captureLog(...values: unknown[]): void {
  if (!isCaptureDebugLoggingEnabled()) return;
  const line = formatLine(values);
  logger.debug(line);
  appendToFile(line);
}

export function captureLogError(...values: unknown[]): void {
  const line = formatLine(values);
  logger.error(line);
  // Errors reach the logger even when debugging is off; only the file depends on it.
  if (isCaptureDebugLoggingEnabled()) appendToFile(line);
}

function formatLine(values: readonly unknown[]): string {
  return `[${new Date().toISOString()}] ${values.map(serializeLogArg).join(" ")}`;
}

function truncate(text: string, max: number): string {
  return truncateByCodePoint(text, max, TRUNCATION_MARK);
}

function sanitizeLogText(text: string): string {
  return SENSITIVE_LOG_TEXTS.reduce((safe, [secret, replacement]) => safe.replace(secret, replacement), text);
}

export function serializeLogArg(value: unknown): string {
  // Redaction comes before the cut. A token cut short first could fail to match its pattern and
  // stay readable.
  return truncate(sanitizeLogText(toText(value)), MAX_CAPTURE_LOG_ARG_CHARS);
}

function toText(value: unknown): string {
  if (value instanceof Error) {
    const { name, message, stack } = value;
    return `${name}: ${message}${stack ? `\n${stack}` : ""}`;
  }
  if (typeof value !== "object" || value === null) return stringifyValue(value);
  try {
    return JSON.stringify(value, (key, item) => {
      if (SENSITIVE_LOG_KEY.test(key)) return "[REDACTED]";
      // Strings are redacted before JSON escapes them. Afterwards `C:\Users\Ada` would have
      // doubled backslashes, which the pattern for home folders does not match.
      return typeof item === "string" ? sanitizeLogText(item) : item;
    });
  } catch (error) {
    logger.warn("Failed to write a value to the capture log", errorLogFields(error));
    // Reached for a value that JSON cannot hold, such as an object that contains itself, which
    // becomes `[object Object]`.
    return Object.prototype.toString.call(value);
  }
}

let logFile: string | undefined;

/** Starts the file afresh in each process. Written synchronously, so that a crash does not lose its cause. */
function appendToFile(line: string): void {
  try {
    // Stays unset if creation throws, so the next line tries again.
    logFile ??= createLogFile();
    const entry = `${truncate(line, MAX_CAPTURE_LOG_LINE_CHARS)}\n`;
    const { size } = fs.statSync(logFile, { throwIfNoEntry: false }) ?? { size: 0 };
    // Counted in bytes, as one character can take several. With 524,000 bytes in the file, an
    // entry of 288 still fits and one of 289 starts the file again.
    if (size > 0 && size + Buffer.byteLength(entry) > MAX_CAPTURE_LOG_BYTES) {
      writeHeader(logFile, "Audio Capture Log rotated");
    }
    fs.appendFileSync(logFile, entry, { mode: USER_ONLY_FILE_MODE });
  } catch (error) {
    logger.warn("Failed to write the capture log", errorLogFields(error));
  }
}

function createLogFile(): string {
  const folder = path.join(app.getPath("userData"), "logs");
  fs.mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = path.join(folder, "audio-capture.log");
  // An old file would keep its mode.
  fs.rmSync(file, { force: true });
  writeHeader(file, "Audio Capture Log");
  return file;
}

function writeHeader(file: string, title: string): void {
  fs.writeFileSync(file, `=== ${title} ${new Date().toISOString()} ===\n`, { mode: USER_ONLY_FILE_MODE });
}
