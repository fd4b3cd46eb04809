/*
 * Reads a JSON object from disk in an asynchronous and a synchronous variant that follow the same
 * steps, so a change to one belongs in the other too. Each checks the path, opens it, checks the
 * open file again and reads at most one byte beyond the limit. A shared parser then checks the
 * length, detects the encoding and insists on an object at the root.
 */
import fs from "node:fs";
import { lstat, open } from "node:fs/promises";
import { isRecord } from "../../lang/values.shared.ts";

const MAX_DESKTOP_CONFIGURATION_BYTES = 65_536;

// Windows has no `O_NOFOLLOW` and relies on the checks before and after opening.
const OPEN_FLAGS = fs.constants.O_RDONLY | (fs.constants.O_NOFOLLOW ?? 0);

/**
 * Reads a small, untrusted JSON object. Rejects symlinks and files over the size limit, even if the file
 * changes while it is being read.
 */
export async function readBoundedJsonObjectFile(filePath: string): Promise<Record<string, unknown>> {
  const maxBytes = MAX_DESKTOP_CONFIGURATION_BYTES;
  // `lstat` describes a link itself, not its target, so a symlink fails `isFile()`. Checking
  // before opening also avoids blocking on a named pipe.
  assertBoundedRegularFile(await lstat(filePath), filePath, maxBytes);
  const file = await open(filePath, OPEN_FLAGS);
  try {
    // The path may have been replaced since `lstat`. The open handle stays bound to one file, so
    // this result holds for what is read below.
    assertBoundedRegularFile(await file.stat(), filePath, maxBytes);
    // The spare byte reveals growth: a file that now exceeds 65,536 bytes yields 65,537, which
    // `parseConfiguration` rejects instead of parsing a truncated text.
    const buffer = Buffer.alloc(maxBytes + 1);
    let length = 0;
    // One read may return fewer bytes than requested, so continue until the end of the file or a
    // full buffer.
    while (length < buffer.length) {
      const { bytesRead } = await file.read(buffer, length, buffer.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return parseConfiguration(buffer.subarray(0, length), maxBytes);
  } finally {
    await file.close();
  }
}

export function readBoundedJsonObjectFileSync(
  filePath: string,
  maxBytes = MAX_DESKTOP_CONFIGURATION_BYTES,
): Record<string, unknown> {
  assertBoundedRegularFile(fs.lstatSync(filePath), filePath, maxBytes);
  const file = fs.openSync(filePath, OPEN_FLAGS);
  try {
    assertBoundedRegularFile(fs.fstatSync(file), filePath, maxBytes);
    const buffer = Buffer.alloc(maxBytes + 1);
    let length = 0;
    while (length < buffer.length) {
      const bytesRead = fs.readSync(file, buffer, length, buffer.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return parseConfiguration(buffer.subarray(0, length), maxBytes);
  } finally {
    fs.closeSync(file);
  }
}

function assertBoundedRegularFile(status: fs.Stats, filePath: string, maxBytes: number): void {
  if (status.isFile() && status.size <= maxBytes) return;
  throw new Error(
    `Configuration must be a regular non-symlink file no larger than ${maxBytes} bytes: ${filePath}`,
  );
}

function parseConfiguration(bytes: Buffer, maxBytes: number): Record<string, unknown> {
  if (bytes.length > maxBytes) throw new Error(`Configuration grew beyond ${maxBytes} bytes while read`);
  const root: unknown = JSON.parse(decodeConfigurationText(bytes));
  if (!isRecord(root)) throw new Error("Configuration root must be a JSON object");
  return root;
}

/** Decodes UTF-8 or UTF-16 according to the byte-order mark that Windows editors add. Defaults to UTF-8. */
function decodeConfigurationText(bytes: Buffer): string {
  // The UTF-16 marks are two bytes long, so their tests compare just the start: FF FE 7B gives
  // "fffe7b". An empty file gives "" and is decoded as UTF-8.
  const mark = bytes.toString("hex", 0, 3);
  if (mark === "efbbbf") return bytes.toString("utf8", 3);
  if (mark.startsWith("fffe")) return bytes.toString("utf16le", 2);
  if (!mark.startsWith("feff")) return bytes.toString("utf8");
  if (bytes.length % 2 !== 0) throw new Error("Configuration is not valid UTF-16");
  // `swap16` changes its buffer in place and throws on an odd length, hence the copy and the check
  // above.
  return Buffer.from(bytes.subarray(2)).swap16().toString("utf16le");
}
