import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getRootWindow } from "../../rootWindow/rootWindow.ts";
import { getZorbelWorkspaceOriginIdentity } from "../../servers/serviceHosts.shared.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { routeInternalWorkspaceUrl } from "../../serverView/routing/workspaceRouting.ts";
import { getDeepLinkServerUrls, isInternalWebLink, parseDeepLink } from "./deepLinkForms.ts";
import { parkWorkspaceSignInLink } from "./deepLinkParking.ts";

const logger = createLogger("deepLinks");

const UNIVERSAL_LINK_BOUNCE_WINDOW_MS = 15_000;
const MAX_TRACKED_UNIVERSAL_LINKS = 32;

/** When each was last handed to the browser; 0 for never. */
const universalLinkBouncesAt = new Map<string, number>();

export async function processDeepLink(link: string): Promise<void> {
  const parsed = parseDeepLink(link);
  if (parsed?.kind === "web") await routePalvixHttpLink(parsed.url);
}

/** Into a tab of its workspace; to wait for a workspace that is not here; else to the browser. */
async function routePalvixHttpLink(url: URL): Promise<void> {
  if (!isInternalWebLink(url)) return;
  const serverUrl = getMatchingServerUrl(url.href, getDeepLinkServerUrls());
  if (serverUrl) {
    await openWorkspaceUrlInShell(url.href, serverUrl);
  } else if (getZorbelWorkspaceOriginIdentity(url.origin)) {
    parkWorkspaceSignInLink(url.href, openWorkspaceUrlInShell);
  } else if (isBrowserEcho(url.href)) {
    logger.warn("[Universal link] Ignoring an echo of a link already handed to the browser");
  } else {
    await openWorkspaceUrlInShell(url.href, url.origin);
  }
}

async function openWorkspaceUrlInShell(url: string, fallbackServerUrl: string): Promise<void> {
  const window = await getRootWindow();
  if (isTerminalActionActive() || window.isDestroyed()) return;
  routeInternalWorkspaceUrl(window, url, { fallbackServerUrl, reason: "desktop-deep-link", openInTab: true });
}

/** macOS may give such a link straight back when it is handed to the browser, and so on for ever. */
export function rememberUniversalLink(link: string): void {
  const parsed = parseDeepLink(link);
  if (parsed?.kind !== "web" || universalLinkBouncesAt.has(parsed.url.href)) return;
  universalLinkBouncesAt.set(parsed.url.href, 0);
  if (universalLinkBouncesAt.size > MAX_TRACKED_UNIVERSAL_LINKS) {
    universalLinkBouncesAt.delete(universalLinkBouncesAt.keys().next().value!);
  }
}

/** A universal link that is no echo counts as handed to the browser from now on. */
function isBrowserEcho(url: string): boolean {
  const handedOverAt = universalLinkBouncesAt.get(url);
  if (handedOverAt === undefined) return false;
  if (handedOverAt > 0 && Date.now() - handedOverAt < UNIVERSAL_LINK_BOUNCE_WINDOW_MS) return true;
  universalLinkBouncesAt.set(url, Date.now());
  return false;
}
