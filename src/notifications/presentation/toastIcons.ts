import { createHash } from "node:crypto";
import { mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { NativeImage } from "electron";
import { setWithLimit } from "../../lang/setWithLimit.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("notifications");

const MAX_TOAST_ICON_FILES = 128;
const TOAST_ICON_FILE_PATTERN = /^[0-9a-f]{64}\.png$/;

/** Whether the icons have not been cleared since this was captured. */
export type ToastIconLifetime = () => boolean;

/**
 * Keeps the icons of Windows toasts, which can only show an image from a file. Files are named by their
 * content, and the least recently used ones are removed.
 */
export class ToastIconStore {
  readonly #getDirectory: () => string;
  #lifetime = 0;
  #index: Map<string, true> | undefined;
  /** Saves and clears run one after another. */
  #lastStep: Promise<unknown> = Promise.resolve();

  constructor(getDirectory: () => string) {
    this.#getDirectory = getDirectory;
  }

  captureToastIconLifetime(): ToastIconLifetime {
    const lifetime = this.#lifetime;
    return () => this.#lifetime === lifetime;
  }

  /** Returns the file's path, or undefined if there is no image, it cannot be stored, or icons were cleared. */
  saveToastIcon(image: NativeImage | undefined, isCurrent: ToastIconLifetime): Promise<string | undefined> {
    return this.#runInOrder(async () => {
      if (!image || image.isEmpty() || !isCurrent()) return undefined;
      try {
        return await this.#store(image.toPNG());
      } catch (error) {
        logger.warn("Could not store a notification icon for the toast", error);
        return undefined;
      }
    });
  }

  /** Removes all icons, because they may show people of the account that signed out. */
  clearToastIcons(): Promise<void> {
    this.#lifetime += 1;
    return this.#runInOrder(async () => {
      this.#index = undefined;
      await rm(this.#getDirectory(), { recursive: true, force: true }).catch((error) =>
        logger.warn("Could not clear the notification icons", error),
      );
    });
  }

  #runInOrder<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = this.#lastStep.then(step);
    this.#lastStep = result.catch(() => {});
    return result;
  }

  async #store(png: Buffer): Promise<string> {
    const name = `${createHash("sha256").update(png).digest("hex")}.png`;
    const file = join(this.#getDirectory(), name);
    await mkdir(dirname(file), { recursive: true });
    this.#index ??= await this.#readIndex();
    await writeFile(file, png);
    const displaced = setWithLimit(this.#index, name, true, MAX_TOAST_ICON_FILES);
    if (displaced) await this.#remove(displaced);
    return file;
  }

  async #readIndex(): Promise<Map<string, true>> {
    const names = (await readdir(this.#getDirectory())).filter((name) => TOAST_ICON_FILE_PATTERN.test(name));
    const files = await Promise.all(
      names.map(async (name) => {
        const usedAt = await stat(join(this.#getDirectory(), name)).then(
          ({ mtimeMs }) => mtimeMs,
          () => 0,
        );
        return { name, usedAt };
      }),
    );
    const index = new Map<string, true>();
    for (const { name } of files.sort((left, right) => left.usedAt - right.usedAt)) {
      const displaced = setWithLimit(index, name, true, MAX_TOAST_ICON_FILES);
      if (displaced) await this.#remove(displaced);
    }
    return index;
  }

  async #remove(name: string): Promise<void> {
    await rm(join(this.#getDirectory(), name), { force: true }).catch(() => {});
  }
}
