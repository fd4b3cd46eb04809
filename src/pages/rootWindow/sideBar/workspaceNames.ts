import { tryParseUrl } from "../../../lang/urls.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";

const INITIALS_HUES = [
  "rgb(227, 140, 28)",
  "rgb(29, 107, 215)",
  "rgb(19, 163, 108)",
  "rgb(218, 69, 122)",
  "rgb(139, 92, 246)",
  "rgb(20, 164, 184)",
] as const;

export function getDisplayName({ workspaceName, title, displayUrl, url }: Server): string {
  return workspaceName || title || displayUrl || url;
}

/** Derived from the URL, so that a workspace keeps its colour when it is renamed. */
export function getInitialsHue(url: string): string {
  const sum = Array.from({ length: url.length }, (_, index) => url.charCodeAt(index)).reduce(
    (a, b) => a + b,
    0,
  );
  return INITIALS_HUES[sum % INITIALS_HUES.length]!;
}

function stripTrailingParenthetical(text: string): string {
  return text.replace(/(?<=.)\s+\([^()]*\)$/, "");
}

export function computeServerInitials(title: string, url: string): string {
  const host = tryParseUrl(url)?.hostname || title || url;
  const words = stripTrailingParenthetical(title || host)
    .replace(url, host)
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);
  const initials = words.slice(0, 2).map((word) => Array.from(word)[0]!.toUpperCase());
  return initials.join("") || (Array.from(host)[0] ?? "").toUpperCase();
}

export function formatServerBadge({ badge, userLoggedIn }: Server): string | undefined {
  if (typeof badge === "number" && badge > 0) return badge > 99 ? "99+" : String(badge);
  return userLoggedIn === false && typeof badge !== "number" ? "!" : undefined;
}
