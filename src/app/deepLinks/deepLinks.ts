import { app } from "electron";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { getProcessArguments } from "../../lifecycle/launchArguments.ts";
import { preserveLaunchIntentDuringQuit } from "../../lifecycle/launchDuringQuit.ts";
import {
  consumePendingUpdateLaunchIntent,
  keepWaitingLinksAcrossRelaunch,
  type LaunchIntent,
  markPendingLaunchIntentRouted,
} from "../../lifecycle/pendingLaunchIntent.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { DESKTOP_APP_AUTH_CALLBACK_ACTION } from "../../palvixProtocol/appLinks.shared.ts";
import { warnAboutInterruptedSignIn } from "../../rootWindow/messageBoxes.ts";
import { tabNavigation } from "../../rootWindow/rootPage/tabNavigation.ts";
import { getWaitingFileLinks } from "../../serverView/routing/fileLinks.ts";
import { consumeEarlyOpenUrls, takeEarlySecondInstanceArgv } from "../launch/earlyLaunchCapture.ts";
import { isLaunchLinkCandidate, isSupportedPendingLaunchArgument, parseSchemeLink } from "./deepLinkForms.ts";
import { getParkedLinks } from "./deepLinkParking.ts";
import {
  getHeldDeepLinks,
  holdDeepLinkUntilShellReady,
  processDeepLinkAfterShellReady,
  revealRootWindowForLink,
  takeHeldDeepLinks,
} from "./deepLinkQueue.ts";
import { rememberUniversalLink } from "./deepLinkRouting.ts";

/*
 * Deep link intake. Links come from the OS, a second instance, `process.argv`, or were saved by the previous
 * process. Start-up calls `setupDeepLinks` first, then the other exports as it progresses.
 */

const logger = createLogger("deepLinks");

const MAX_LOGGED_PATH_LENGTH = 32;
const MAX_LOGGED_FRAGMENT_KEYS = 8;

let isDeepLinkRoutingReady = false;
let launchIntent: LaunchIntent | undefined;

/** Call before Electron is ready. Starts queueing links, or saving them if shutdown has already begun. */
export function setupDeepLinks(): void {
  keepWaitingLinksAcrossRelaunch(getWaitingLinks);
  consumeEarlyOpenUrls(receiveOpenedUrl);
  app.on("second-instance", (event, argv) => {
    event.preventDefault();
    receiveSecondLaunch(argv);
  });
  for (const argv of takeEarlySecondInstanceArgv()) receiveSecondLaunch(argv);
}

export function hasPendingDeepLinkLaunch(): boolean {
  return getWaitingLinks().length > 0;
}

export function loadPendingUpdateLaunchIntent(): void {
  launchIntent = consumePendingUpdateLaunchIntent();
}

/** Queues the saved links. Call after the workspaces are loaded, since they decide which links are valid. */
export function restorePendingUpdateLaunchIntent(): void {
  for (const link of launchIntent?.args ?? []) {
    if (isSupportedPendingLaunchArgument(link)) void queueOrProcessDeepLink(link);
  }
}

/** Called once the shell is shown. Processes the held links; later links are processed as they arrive. */
export async function markDeepLinkRoutingReady(): Promise<void> {
  if (isDeepLinkRoutingReady) return;
  isDeepLinkRoutingReady = true;
  const links = takeHeldDeepLinks();
  if (launchIntent?.reopen) {
    if (preserveLaunchIntentDuringQuit(links)) return;
    await revealRootWindowForLink();
  }
  if (launchIntent?.authenticationInterrupted) {
    warnAboutInterruptedSignIn().catch((error) =>
      logger.warn("Could not report an interrupted sign-in", error),
    );
  }
  for (const link of links) await processDeepLinkAfterShellReady(link);
  markPendingLaunchIntentRouted();
}

export async function processDeepLinksInArgs(): Promise<void> {
  for (const argument of getLaunchArguments(process.argv)) await queueOrProcessDeepLink(argument);
}

function receiveOpenedUrl(url: string, universalLink: boolean): void {
  const parsed = tryParseUrl(url);
  logger.info("[Desktop deep link] Received application URL", {
    action: parsed?.hostname || null,
    hasFragment: Boolean(parsed?.hash),
  });
  if (preserveLaunchIntentDuringQuit([url])) return;
  if (universalLink) rememberUniversalLink(url);
  void queueOrProcessDeepLink(url);
}

function receiveSecondLaunch(argv: readonly string[]): void {
  // During start-up the workspaces may not be loaded yet, so only the link's format is checked.
  const isUsable = isDeepLinkRoutingReady ? isSupportedPendingLaunchArgument : isLaunchLinkCandidate;
  const { links = [], others = [] } = Object.groupBy(getLaunchArguments(argv), (argument) =>
    isUsable(argument) ? "links" : "others",
  );
  for (const argument of others) logUnusableAuthCallback(argument);
  if (preserveLaunchIntentDuringQuit(links)) return;
  if (links.length === 0) void revealRootWindowForLink();
  for (const link of links) void queueOrProcessDeepLink(link);
}

async function queueOrProcessDeepLink(link: string): Promise<void> {
  if (!isLaunchLinkCandidate(link)) logUnusableAuthCallback(link);
  else if (isDeepLinkRoutingReady) await processDeepLinkAfterShellReady(link);
  else holdDeepLinkUntilShellReady(link);
}

function getLaunchArguments(argv: readonly string[]): string[] {
  return getProcessArguments(argv).filter((argument) => !argument.startsWith("--"));
}

function getWaitingLinks(): string[] {
  if (isDeepLinkRoutingReady) {
    return [...getParkedLinks(), ...tabNavigation.getWaitingUrls(), ...getWaitingFileLinks()];
  }
  return [...getHeldDeepLinks(), ...getLaunchArguments(process.argv).filter(isLaunchLinkCandidate)];
}

/** Logs a rejected link if it looks like a sign-in callback. Logs its structure only, never its values. */
function logUnusableAuthCallback(link: string): void {
  const url = parseSchemeLink(link);
  if (url?.hostname !== DESKTOP_APP_AUTH_CALLBACK_ACTION) return;
  logger.warn("[Desktop deep link] Ignored a sign-in callback Zorbel cannot use", {
    pathname: url.pathname.slice(0, MAX_LOGGED_PATH_LENGTH),
    hasQuery: url.search !== "",
    fragmentKeys: [...new URLSearchParams(url.hash.slice(1)).keys()].slice(0, MAX_LOGGED_FRAGMENT_KEYS),
  });
}
