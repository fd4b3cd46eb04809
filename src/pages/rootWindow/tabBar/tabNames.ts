import { tryParseUrl } from "../../../lang/urls.shared.ts";
import type { ServerTab } from "../../../servers/server.shared.ts";
import { toTabTitle } from "../../../servers/workspaceTabs.shared.ts";

/** At least twelve letters and digits, a digit among them: nothing that a person would read. */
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

/** A page's own title without the site's name, else what its address says. */
export function getTabDisplayTitle(tab: ServerTab, fallback: string): string {
  const title = toTabTitle(tab.title ?? "");
  if (title) {
    const separator = title.lastIndexOf(" | ");
    return separator > 0 ? title.slice(0, separator).trim() : title;
  }
  const address = tab.currentUrl ?? tab.originalUrl ?? tab.url;
  const url = tryParseUrl(address);
  if (!url) return address || fallback;
  const words = url.pathname
    .split("/")
    .map(decode)
    .filter((segment) => !IDENTIFIER.test(segment))
    .map(toWords)
    .filter(Boolean);
  return words.length > 0 ? words.slice(0, 2).join(" / ") : url.hostname;
}

/** The number key that shows a tab: 2 to 8 for the first seven, 9 for the last. */
export function tabShortcutNumber(index: number, count: number): number | undefined {
  if (index < 7) return index + 2;
  return index === count - 1 ? 9 : undefined;
}
