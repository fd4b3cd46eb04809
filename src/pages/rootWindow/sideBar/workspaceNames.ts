/*
 * Derives what is shown for a workspace from its server record: name, account label, initials,
 * colours and badge. The functions keep no state; names and initials go through chains of
 * fallbacks, and colours depend only on the text passed in.
 */
import { getInitialsFromWords } from "../../../lang/text.shared.ts";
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

const ACCOUNT_BADGE_HUES = [
  "rgb(234, 88, 12)",
  "rgb(37, 99, 235)",
  "rgb(5, 150, 105)",
  "rgb(219, 39, 119)",
] as const;

export function getDisplayName({ workspaceName, title, displayUrl, url }: Server): string {
  return workspaceName?.trim() || title?.trim() || displayUrl || url;
}

/** Tells a workspace from others of the same name by its account, if that has an email address. */
export function nameWithAccount(server: Server): { title: string; accountBadgeLabel?: string } {
  const name = getDisplayName(server);
  // A missing email, or one with nothing before the @, gives an empty part and so no account
  // label.
  const [localPart] = (server.accountEmail ?? "").split("@");
  if (!localPart) return { title: name };
  const accountBadgeLabel = Array.from(localPart).slice(0, 2).join("").toUpperCase();
  return { title: `${name} (${server.accountEmail})`, accountBadgeLabel };
}

/**
 * The sum of the character codes picks the hue: "AB" is 65 + 66 = 131, and 131 % 4 = 3 takes the
 * last of the four account hues. Resizing or reordering a list changes the colours of existing
 * workspaces.
 */
function pickHue(hues: readonly string[], text: string): string {
  const sum = text.split("").reduce((total, unit) => total + unit.charCodeAt(0), 0);
  return hues[sum % hues.length]!;
}

export function getAccountBadgeHue(label: string): string {
  return pickHue(ACCOUNT_BADGE_HUES, label);
}

/** Derived from the URL, so that a workspace keeps its colour when it is renamed. */
export function getInitialsHue(url: string): string {
  return pickHue(INITIALS_HUES, url);
}

function stripTrailingParenthetical(text: string): string {
  return text.replace(/(?<=.)\s+\([^()]*\)$/, "");
}

export function computeServerInitials(title: string, url: string): string {
  const host = tryParseUrl(url)?.hostname || title || url;
  // A title that is the URL itself becomes the host here, so that "https" is not taken for its
  // first word.
  const words = stripTrailingParenthetical(title || host)
    .replace(url, host)
    .replace(/[^\p{L}\p{N}]+/gu, " ");
  return getInitialsFromWords(words) || (Array.from(host)[0] ?? "").toUpperCase();
}

export function formatServerBadge({ badge, userLoggedIn }: Partial<Server>): string | undefined {
  // A positive count wins over the signed-out mark; 99 is shown as it is, 100 as "99+".
  if (typeof badge === "number" && badge > 0) return badge > 99 ? "99+" : String(badge);
  return userLoggedIn === false ? "!" : undefined;
}
