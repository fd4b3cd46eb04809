import * as fs from "node:fs";
import path from "node:path";

export const MAX_LOG_BYTES = 2 * 1024 * 1024;
const ROTATION_RETRY_DELAY_MS = 60_000;
const DIRECTORY_REVALIDATE_MS = 10_000;

const APPEND_NO_FOLLOW_FLAGS =
  fs.constants.O_WRONLY | fs.constants.O_APPEND | fs.constants.O_CREAT | (fs.constants.O_NOFOLLOW ?? 0);

/**
 * An append-only file that rotates to ".1" and ".2". Writes are dropped while the directory or the file is a
 * symlink, or the file has another hard link.
 */
export class RotatingFile {
  readonly #directory: string;
  readonly #path: string;
  readonly #now: () => number;
  #size: number;
  #directoryTrustedUntil = Number.NEGATIVE_INFINITY;
  #noRotationUntil = Number.NEGATIVE_INFINITY;

  /** Throws if the directory is a symlink or the file is not a regular file. */
  constructor(parentDirectory: string, directory: string, name: string, now = () => performance.now()) {
    this.#directory = path.join(fs.realpathSync(parentDirectory), directory);
    this.#path = path.join(this.#directory, name);
    this.#now = now;

    fs.mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
    if (!fs.lstatSync(this.#directory).isDirectory()) throw new Error("The log directory is a link");
    fs.chmodSync(this.#directory, 0o700);

    const file = fs.lstatSync(this.#path, { throwIfNoEntry: false });
    if (file && !file.isFile()) throw new Error("The log file is not a regular file");
    if (file) fs.chmodSync(this.#path, 0o600);
    this.#size = file?.size ?? 0;
  }

  /** Appends the text in one piece or drops it. Never throws. */
  append(text: string): void {
    try {
      const bytes = Buffer.from(text);
      // The cached size is stale if another process has written to the file. The first attempt refreshes it,
      // so the second one rotates.
      if (this.#tryAppend(bytes) === "full") this.#tryAppend(bytes);
    } catch {
      // There is nowhere to log a logging failure.
    }
  }

  #tryAppend(bytes: Buffer): "full" | undefined {
    if (!this.#isDirectoryInPlace()) return undefined;
    if (this.#size + bytes.length > MAX_LOG_BYTES && !this.#rotate()) return undefined;

    const file = fs.openSync(this.#path, APPEND_NO_FOLLOW_FLAGS, 0o600);
    try {
      const opened = fs.fstatSync(file, { bigint: true });
      const named = fs.lstatSync(this.#path, { bigint: true });
      const isSameFile = named.isFile() && named.dev === opened.dev && named.ino === opened.ino;
      if (!isSameFile || opened.nlink !== 1n) return undefined;

      this.#size = Number(opened.size);
      if (this.#size + bytes.length > MAX_LOG_BYTES) return "full";
      if (this.#size === 0) fs.fchmodSync(file, 0o600);
      fs.writeFileSync(file, bytes);
      this.#size += bytes.length;
      return undefined;
    } finally {
      fs.closeSync(file);
    }
  }

  /** Throws when the directory is gone or cannot be read. */
  #isDirectoryInPlace(): boolean {
    if (this.#now() < this.#directoryTrustedUntil) return true;
    const isInPlace =
      !fs.lstatSync(this.#directory).isSymbolicLink() && fs.realpathSync(this.#directory) === this.#directory;
    if (isInPlace) this.#directoryTrustedUntil = this.#now() + DIRECTORY_REVALIDATE_MS;
    return isInPlace;
  }

  #rotate(): boolean {
    if (this.#now() < this.#noRotationUntil) return false;
    this.#directoryTrustedUntil = Number.NEGATIVE_INFINITY;
    try {
      if (!this.#isDirectoryInPlace()) return false;
      if (fs.existsSync(`${this.#path}.1`)) fs.renameSync(`${this.#path}.1`, `${this.#path}.2`);
      if (fs.existsSync(this.#path)) fs.renameSync(this.#path, `${this.#path}.1`);
      this.#size = 0;
      return true;
    } catch {
      this.#noRotationUntil = this.#now() + ROTATION_RETRY_DELAY_MS;
      return false;
    }
  }
}
