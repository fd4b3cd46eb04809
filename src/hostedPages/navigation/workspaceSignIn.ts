/*
 * Decides whether an address from a workspace page is a provider sign-in meant for the desktop,
 * and runs such a sign-in in the browser. The check yields a provider and a guest flag, or
 * undefined at the first part that does not fit; the run takes those two values. Runs share a
 * counter, so that a replaced one does not bring the window forward when it ends.
 */
import type { BrowserWindow, WebContents } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { hasExactSearchParamKeys } from "../../lang/urls.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import {
  authenticateWithOAuthInBrowser,
  cancelPendingPalvixOAuth,
  toPalvixOAuthRendererResult,
} from "../../palvix/signIn/browserSignIn.ts";
import { isSignInTimeout } from "../../palvix/signIn/signInErrors.ts";
import { DESKTOP_APP_AUTH_CALLBACK_PATH } from "../../palvix/signIn/signInUrls.shared.ts";
import { DESKTOP_APP_AUTH_HANDLER } from "../../palvixProtocol/appLinks.shared.ts";
import { warnAboutChromeBarFailure } from "../../rootWindow/messageBoxes.ts";
import { revealWindow } from "../../rootWindow/visibility.ts";
import { getRootDomain, ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN } from "../../servers/serviceHosts.shared.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { PALVIX_WORKSPACE_LOGIN_OAUTH_RESULT } from "../../store/actions.shared.ts";
import { getServerReferenceByWebContentsId } from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("serverView");

const PROVIDERS = ["apple", "google", "microsoft"] as const;
const DESKTOP_RENDERER_LOGIN_INTENT_KEYS = ["app", "app_handler", "guest", "redirectURL"];

export interface WorkspaceLoginOAuthIntent {
  readonly provider: (typeof PROVIDERS)[number];
  readonly isGuest: boolean;
}

/** Recognises the exact URL that a provider button on a workspace's own login page opens. */
export function getWorkspaceLoginOAuthIntent(
  rawUrl: string,
  serverUrl: string | undefined,
): WorkspaceLoginOAuthIntent | undefined {
  const url = parseOnWorkspace(rawUrl, serverUrl);
  if (url?.protocol !== "https:" || !isBare(url)) return undefined;
  const provider = PROVIDERS.find((name) => url.pathname === `/api/v1/oauth/${name}`);
  const { searchParams: query } = url;
  if (!provider || !hasExactSearchParamKeys(query, ["isGuest", "redirect_url"], ["subdomain"]))
    return undefined;
  const isGuest = query.get("isGuest") === "true";
  // Accepts just the two spellings: "0" gives false above, whose string "false" differs from "0",
  // so the address is refused.
  if (query.get("isGuest") !== String(isGuest)) return undefined;
  const subdomain = query.get("subdomain");
  // The dot makes the whole first label count: on a host that starts with `acme.`, `acme` fits and
  // `ac` does not. An empty value is not null, so it is tested too.
  if (
    subdomain !== null &&
    !(ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN.test(subdomain) && url.hostname.startsWith(`${subdomain}.`))
  ) {
    return undefined;
  }
  // `get` has already decoded the value, so it parses as a full address. It must belong to the
  // same workspace as the outer one.
  const callback = parseOnWorkspace(query.get("redirect_url") ?? "", serverUrl);
  if (callback?.pathname !== DESKTOP_APP_AUTH_CALLBACK_PATH) return undefined;
  return hasExactDesktopRendererLoginIntent(callback, isGuest) ? { provider, isGuest } : undefined;
}

function hasExactDesktopRendererLoginIntent(callback: URL, isGuest: boolean): boolean {
  const { searchParams: query } = callback;
  return (
    isBare(callback) &&
    hasExactSearchParamKeys(query, DESKTOP_RENDERER_LOGIN_INTENT_KEYS) &&
    query.get("app") === "true" &&
    query.get("app_handler") === DESKTOP_APP_AUTH_HANDLER &&
    query.get("guest") === String(isGuest) &&
    query.get("redirectURL") === DESKTOP_APP_AUTH_CALLBACK_PATH
  );
}

/**
 * Undefined means that the address does not belong to `serverUrl`. The caller reads the result
 * through `?.`, so that case fails its first comparison.
 */
function parseOnWorkspace(rawUrl: string, serverUrl: string | undefined): URL | undefined {
  return getMatchingServerUrl(rawUrl, [serverUrl]) === undefined ? undefined : new URL(rawUrl);
}

function isBare({ username, password, hash }: URL): boolean {
  return !username && !password && !hash;
}

/**
 * Number of the newest run. With run 1 waiting, a second one raises it to 2, and run 1 then fails
 * the comparison at its end.
 */
let latestWorkspaceOAuthAttempt = 0;

/**
 * Runs the sign-in outside the hosted page, and passes the result to the root page, which completes it.
 * Never rejects.
 */
export async function startSecureWorkspaceOAuthLogin(
  window: BrowserWindow,
  opener: WebContents,
  { provider, isGuest }: WorkspaceLoginOAuthIntent,
): Promise<void> {
  // Counted before the cancel below, so that the run being replaced finds a newer number when it
  // ends.
  const attempt = ++latestWorkspaceOAuthAttempt;
  // Read before the wait, because the opener may be gone by the time the user has signed in.
  const serverId = getServerReferenceByWebContentsId(opener.id);
  try {
    cancelPendingPalvixOAuth("A newer workspace sign-in attempt replaced the previous one.");
    const signedIn = await authenticateWithOAuthInBrowser(getRootDomain(), provider, isGuest);
    if (window.isDestroyed()) return;
    const result = { ...toPalvixOAuthRendererResult(signedIn), serverId };
    window.webContents.send(PALVIX_WORKSPACE_LOGIN_OAUTH_RESULT, result);
  } catch (error) {
    const fields = errorLogFields(error);
    logger.error("[serverView] Secure workspace OAuth failed", fields);
    if (fields.errorName === "AbortError" || window.isDestroyed()) return;
    // Not awaited, so the window can come forward while the dialog is still open. The catch keeps
    // a failed dialog from becoming an unhandled rejection.
    warnAboutChromeBarFailure(
      window,
      t("dialog.workspaceSignInFailed.title"),
      t("dialog.workspaceSignInFailed.message"),
    ).catch((cause) =>
      logger.warn("[serverView] Could not surface the sign-in failure", errorLogFields(cause)),
    );
    // After a timeout the user has long been doing something else.
    if (isSignInTimeout(error)) return;
  }
  if (attempt === latestWorkspaceOAuthAttempt) revealWindow(window);
}
