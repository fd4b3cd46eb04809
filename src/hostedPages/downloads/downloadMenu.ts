/*
 * Builds the menu entries for downloads: one to cancel each running download, then one to show
 * each recently completed file in its folder. The recent files live in `RecentDownloads`, which
 * the caller fills and passes in, while the running ones arrive as a map from item to file name.
 */
import { access } from "node:fs/promises";
import { basename } from "node:path";
import { type DownloadItem, type MenuItemConstructorOptions, shell } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { toLiteralMenuLabel } from "../../platform/menuLabels.ts";
import { getDownloadName } from "./downloadFiles.ts";

const logger = createLogger("serverView/downloads");

const MAX_RECENT_DOWNLOADS = 5;

/** The last completed downloads of this run, oldest first. */
export class RecentDownloads {
  #entries: readonly { readonly path: string }[] = [];

  rememberRecentDownload(path: string): void {
    // A path that is downloaded again moves to the end instead of appearing twice. After a to f,
    // the list holds b, c, d, e, f; another c makes it b, d, e, f, c, shown in reverse.
    const others = this.#entries.filter((entry) => entry.path !== path);
    this.#entries = [...others, { path }].slice(-MAX_RECENT_DOWNLOADS);
  }

  getMenuItems(): MenuItemConstructorOptions[] {
    return this.#entries.toReversed().map((entry) => ({
      label: toLiteralMenuLabel(t("downloads.showInFolder", { name: basename(entry.path) })),
      click: () => void this.#reveal(entry),
    }));
  }

  async #reveal(entry: { readonly path: string }): Promise<void> {
    try {
      // The file may have been moved or deleted since. Then its entry disappears from later menus,
      // without a message.
      await access(entry.path);
    } catch {
      // Compares entries, not paths: the file may have been downloaded again in the meantime.
      this.#entries = this.#entries.filter((other) => other !== entry);
      return;
    }
    try {
      shell.showItemInFolder(entry.path);
    } catch (error) {
      logger.warn("Could not reveal a recent download", error);
    }
  }
}

function toCancelItem([item, fileName]: readonly [DownloadItem, string]): MenuItemConstructorOptions {
  const total = item.getTotalBytes();
  // A total of 0 means that the size is unknown, so no percentage is shown. Rounding down keeps
  // 299 of 300 bytes at 99%.
  const percent = total > 0 ? ` (${Math.floor((Math.max(0, item.getReceivedBytes()) * 100) / total)}%)` : "";
  const label = t("downloads.cancelItem", { name: getDownloadName(fileName) }) + percent;
  return {
    label: toLiteralMenuLabel(label),
    click() {
      // The download may have completed while the menu was open.
      if (item.getState() !== "completed") item.cancel();
    },
  };
}

export function buildDownloadMenuItems(
  active: ReadonlyMap<DownloadItem, string>,
  recent: RecentDownloads,
): MenuItemConstructorOptions[] {
  const running = [...active].map(toCancelItem);
  const completed = recent.getMenuItems();
  const needsSeparator = running.length > 0 && completed.length > 0;
  return [...running, ...(needsSeparator ? [{ type: "separator" } as const] : []), ...completed];
}
