/*
 * Opens the workspace setup and account pages, either in the user's browser or in a view inside
 * the app that is already signed in. The in-app route checks the account, prepares a browser
 * session in that user's own partition, then checks again before it shows the view, because the
 * account, the workspaces or the screen can change during the waits. Refusals come back as codes,
 * so the caller can tell a missing account from a failed hand-off.
 */
import { session } from "electron";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import { desktopStore, getState } from "../../store/store.shared.ts";
import {
  buildWorkspaceOnboardingPartition,
  settleWorkspaceOnboardingSessionPurges,
} from "../onboarding/onboardingPartitions.ts";
import { prewarmWorkspaceOnboardingPages } from "../onboarding/onboardingPrewarm.ts";
import {
  beginWorkspaceOnboardingRequest,
  clearWorkspaceOnboardingSession,
  openWorkspaceOnboardingView,
} from "../onboarding/onboardingView.ts";
import { hasUsableRootBrowserSession, hydrateRootBrowserSession } from "../partitions/browserSessions.ts";
import { isStaleWorkspaceHandoffSourceError } from "../partitions/handoff/handoffErrors.ts";
import { isFreshlyRotatedAccessToken } from "../tokens/rotatedAccessTokens.ts";
import { captureWorkspaceSeedAuthority } from "../tokens/seedAuthority.ts";
import {
  getMainOwnedAuthCredential,
  hasValidAccessSession,
  type MainOwnedCredential,
} from "./mainCredentials.ts";

const logger = createLogger("palvix/ipc");

/**
 * The keys are the page names that requests use, and the Page type is derived from them. Each path
 * starts with a slash because it is appended directly to an origin.
 */
const ONBOARDING_PAGE_PATHS = {
  "create-workspace": "/workspace/create",
  "account-settings": "/settings/account",
} as const;

type Page = keyof typeof ONBOARDING_PAGE_PATHS;
type Refusal = "NO_ACCOUNT" | "NO_VIEW" | "WORKSPACE_AVAILABLE" | "SESSION_NOT_READY" | "HANDOFF_FAILED";

function getAuthorityOrigin(rootDomain: string): string {
  return `https://${getZorbelAuthRootDomainForProductRoot(rootDomain)}`;
}

function buildWorkspaceOnboardingUrl(rootDomain: string, page: Page): string {
  return getAuthorityOrigin(rootDomain) + ONBOARDING_PAGE_PATHS[page];
}

export async function openOnboardingInBrowser(page: Page): Promise<boolean> {
  // Electron sets this flag in Mac App Store builds. The request is refused there before anything
  // opens.
  if (process.mas) {
    logger.info("Refusing an external workspace-setup hand-off in a MAS build");
    return false;
  }
  try {
    await openExternal(buildWorkspaceOnboardingUrl(getState().palvix.rootDomain, page));
    return true;
  } catch (error) {
    logger.error("Could not open workspace creation in the browser", errorLogFields(error));
    return false;
  }
}

/** Starts filling the active account's onboarding cache in the background. False without an account. */
export function prewarmOnboarding(): boolean {
  const { userHash, rootDomain } = getState().palvix;
  if (!userHash) return false;
  const urls = Object.values(ONBOARDING_PAGE_PATHS).map((path) => getAuthorityOrigin(rootDomain) + path);
  prewarmWorkspaceOnboardingPages({ partition: buildWorkspaceOnboardingPartition(userHash), urls }).catch(
    (error) => logger.warn("Could not prewarm workspace onboarding", errorLogFields(error)),
  );
  // True means only that the work has started. A later failure is logged and does not reach the
  // caller.
  return true;
}

/** Shows the onboarding view, signed in, for an account that has no workspace yet. */
export async function startOnboarding(page: Page): Promise<{ ok: true } | { ok: false; code: Refusal }> {
  const refuse = (code: Refusal) => ({ ok: false, code }) as const;
  const state = getState().palvix;
  const { userHash, rootDomain } = state;
  if (!userHash) return refuse("NO_ACCOUNT");

  const isNewest = beginWorkspaceOnboardingRequest();
  // Evaluated afresh at each call. If the user switches accounts during a wait, the stored hash no
  // longer equals the captured one and the request ends as NO_VIEW.
  const isCurrent = () =>
    isNewest() &&
    !isTerminalActionActive() &&
    desktopStore.get(currentViewAtom) === "add-new-server" &&
    getState().palvix.userHash === userHash;
  if (!isCurrent()) return refuse("NO_VIEW");

  // Captured before the first await, so that the check after the waits still refers to the
  // authority held at the start.
  const hasAuthority = captureWorkspaceSeedAuthority(userHash);
  // Runs before and after the session is prepared. It reads the live store, not the earlier
  // snapshot, so it notices a workspace that was added in between.
  const findAccountRefusal = (): Refusal | undefined => {
    if (!hasAuthority()) return "NO_ACCOUNT";
    return getState().servers.some((server) => server.accountUserHash === userHash)
      ? "WORKSPACE_AVAILABLE"
      : undefined;
  };
  const earlyRefusal = findAccountRefusal();
  if (earlyRefusal) return refuse(earlyRefusal);
  const credential = getMainOwnedAuthCredential(state, userHash);
  // A credential without a valid access session is refused here, before any partition is touched.
  if (!credential || !hasValidAccessSession(credential)) return refuse("SESSION_NOT_READY");

  const partition = buildWorkspaceOnboardingPartition(userHash);
  // Purges have to finish before the partition is used, or one still running could remove the
  // session that is about to be filled.
  await settleWorkspaceOnboardingSessionPurges();
  const sessionRefusal = await ensureOnboardingBrowserSession(
    partition,
    getAuthorityOrigin(rootDomain),
    credential,
  );
  if (sessionRefusal) return refuse(sessionRefusal);

  const lateRefusal = findAccountRefusal();
  // The session may already be filled by now, so it is cleared before refusing. If clearing fails,
  // that is logged and the caller still gets the original refusal.
  if (lateRefusal) {
    await clearWorkspaceOnboardingSession([userHash]).catch((error) =>
      logger.warn("Could not clear the unused onboarding session", errorLogFields(error)),
    );
    return refuse(lateRefusal);
  }
  const url = buildWorkspaceOnboardingUrl(rootDomain, page);
  // The last check comes directly before opening, and a stale request never reaches the view. A
  // view that does not open gives the same NO_VIEW code.
  const didOpen = isCurrent() && (await openWorkspaceOnboardingView({ page, partition, url }));
  return didOpen ? { ok: true } : refuse("NO_VIEW");
}

/**
 * Returns undefined when the partition holds a usable session, and otherwise the reason for
 * refusing.
 */
async function ensureOnboardingBrowserSession(
  partition: string,
  authorityOrigin: string,
  { accessToken, userHash }: MainOwnedCredential,
): Promise<Refusal | undefined> {
  try {
    const onboardingSession = session.fromPartition(partition);
    // An existing session is reused first, so the freshness of the access token matters only when
    // a new hand-off is needed.
    if (await hasUsableRootBrowserSession(onboardingSession, authorityOrigin, userHash)) return undefined;
    if (!isFreshlyRotatedAccessToken(userHash, accessToken)) return "SESSION_NOT_READY";
    await hydrateRootBrowserSession(onboardingSession, { accessToken, authorityOrigin, userHash });
    return undefined;
  } catch (error) {
    // A stale source token counts as not ready, just like a token that was not freshly rotated.
    // Other errors are reported as a failed hand-off.
    if (isStaleWorkspaceHandoffSourceError(error)) {
      logger.info("Root onboarding source token is stale");
      return "SESSION_NOT_READY";
    }
    logger.warn("Root onboarding handoff failed; the browser is the fallback", errorLogFields(error));
    return "HANDOFF_FAILED";
  }
}
