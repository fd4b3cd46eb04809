import { routeDesktopIntegrationOAuthDeepLink } from "../../hostedPages/integrations/integrationOAuth.ts";
import { setWithLimit } from "../../lang/setWithLimit.shared.ts";
import { isRecent } from "../../lang/time.shared.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { consumePalvixOAuthCallback } from "../../palvix/signIn/browserSignIn.ts";
import { getRootWindow } from "../../rootWindow/rootWindow.ts";
import { getZorbelWorkspaceOriginIdentity } from "../../servers/serviceHosts.shared.ts";
import { classifyUrl, type UrlTarget } from "../../servers/tabRouting.shared.ts";
import { openInSystemBrowser, routeInternalWorkspaceUrl } from "../../serverView/routing/workspaceRouting.ts";
import { getDeepLinkServerUrls, isInternalWebLink, parseDeepLink } from "./deepLinkForms.ts";
import { parkWorkspaceSignInLink } from "./deepLinkParking.ts";

const logger = createLogger("deepLinks");

const UNIVERSAL_LINK_BOUNCE_WINDOW_MS = 15_000;
const MAX_TRACKED_UNIVERSAL_LINKS = 32;

/** Maps each universal link to the time it was last opened in the browser, or 0 if it never was. */
const universalLinkBouncesAt = new Map<string, number>();

export async function processDeepLink(link: string): Promise<void> {
  const parsed = parseDeepLink(link);
  if (parsed?.kind === "web") await routePalvixHttpLink(parsed.url);
  if (parsed?.kind === "auth-callback") {
    const accepted = consumePalvixOAuthCallback(parsed.args);
    logger.info("[Palvix OAuth] Routed desktop auth callback", { accepted });
  }
  if (parsed?.kind === "integration") routeDesktopIntegrationOAuthDeepLink(link);
}

/**
 * Opens the URL in a tab of its workspace, or parks it if that workspace is unknown. Service URLs that belong
 * to no workspace open in the browser, and so do the pages with which a new user creates an account.
 */
async function routePalvixHttpLink(url: URL): Promise<void> {
  if (!isInternalWebLink(url)) return;
  const target = classifyUrl(url.href, getDeepLinkServerUrls());
  const isWorkspaceLink = target.serverUrl !== undefined || getZorbelWorkspaceOriginIdentity(url.origin);
  if (!isWorkspaceLink || target.kind === "emailed-auth") await openInBrowser(url.href);
  else if (target.serverUrl) await openWorkspaceUrlInShell(target);
  else parkWorkspaceSignInLink(url.href, openWorkspaceUrlInShell);
}

async function openInBrowser(url: string): Promise<void> {
  if (isBrowserEcho(url)) {
    logger.warn("[Universal link] Ignoring an echo of a link already handed to the browser");
  } else {
    await openInSystemBrowser(url, "desktop-deep-link");
  }
}

async function openWorkspaceUrlInShell(target: UrlTarget): Promise<void> {
  const window = await getRootWindow();
  if (isTerminalActionActive() || window.isDestroyed()) return;
  routeInternalWorkspaceUrl(window, target, { reason: "desktop-deep-link", openInTab: true });
}

/**
 * Tracks a universal link to detect loops: macOS may send it straight back to the app when we open it in the
 * browser.
 */
export function rememberUniversalLink(link: string): void {
  const parsed = parseDeepLink(link);
  if (parsed?.kind !== "web" || universalLinkBouncesAt.has(parsed.url.href)) return;
  setWithLimit(universalLinkBouncesAt, parsed.url.href, 0, MAX_TRACKED_UNIVERSAL_LINKS);
}

/**
 * True if this universal link was just opened in the browser. If not, records that it is being opened now.
 */
function isBrowserEcho(url: string): boolean {
  const handedOverAt = universalLinkBouncesAt.get(url);
  if (handedOverAt === undefined) return false;
  if (isRecent(handedOverAt, UNIVERSAL_LINK_BOUNCE_WINDOW_MS)) return true;
  universalLinkBouncesAt.set(url, Date.now());
  return false;
}
