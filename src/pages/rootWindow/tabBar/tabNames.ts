import { tryParseUrl } from "../../../lang/urls.shared.ts";
import type { ServerTab } from "../../../servers/server.shared.ts";
import { toTabTitle } from "../../../servers/workspaceTabs.shared.ts";

/** Matches path segments that look like opaque ids: 12 or more characters, including a digit. */
const IDENTIFIER = /^(?=.*\d)[\w-]{12,}$/;

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

function toWords(segment: string): string {
  return segment
    .replace(/\.[a-z0-9]+$/i, "")
    .replace(/[-_]+/g, " ")
    .trim()
    .replace(/(^|\s)[a-z]/g, (letter) => letter.toUpperCase());
}

/** Returns the page title without the site name or, if there is no title, a name derived from the URL. */
export function getTabDisplayTitle(tab: ServerTab, fallback: string): string {
  const title = toTabTitle(tab.title ?? "");
  if (title) {
    const separator = title.lastIndexOf(" | ");
    return separator > 0 ? title.slice(0, separator).trim() : title;
  }
  const href = tab.currentUrl ?? tab.originalUrl ?? tab.url;
  const url = tryParseUrl(href);
  if (!url) return href || fallback;
  const words = url.pathname
    .split("/")
    .map(decode)
    .filter((segment) => !IDENTIFIER.test(segment))
    .map(toWords)
    .filter(Boolean);
  return words.length > 0 ? words.slice(0, 2).join(" / ") : url.hostname;
}

/** Returns a tab's shortcut digit: 2 to 8 for the first seven tabs, 9 for the last of any further tabs. */
export function tabShortcutNumber(index: number, count: number): number | undefined {
  if (index < 7) return index + 2;
  return index === count - 1 ? 9 : undefined;
}

/** Returns a shortcut as the platform writes it, such as "⌘T" or "Ctrl+T". */
export function formatTabShortcut(key: string | number): string {
  return `${desktopProcess.platform === "darwin" ? "⌘" : "Ctrl+"}${key}`;
}
