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
import { consumeEarlyOpenUrls, takeEarlySecondInstanceArgv } from "../launch/earlyLaunchCapture.ts";
import { isLaunchLinkCandidate, isSupportedPendingLaunchArgument, parseSchemeLink } from "./deepLinkForms.ts";
import {
  getHeldDeepLinks,
  holdDeepLinkUntilShellReady,
  processDeepLinkAfterShellReady,
  revealRootWindowForLink,
  takeHeldDeepLinks,
} from "./deepLinkQueue.ts";
import { rememberUniversalLink } from "./deepLinkRouting.ts";

/*
 * Where links come from: the system, a second launch, this process's own arguments, and the process before it.
 * Start-up calls the exported functions in the order in which they stand here.
 */

const logger = createLogger("deepLinks");

const MAX_LOGGED_PATH_LENGTH = 32;
const MAX_LOGGED_FRAGMENT_KEYS = 8;

let isDeepLinkRoutingReady = false;
let launchIntent: LaunchIntent | undefined;

/** Before the platform is ready. Links wait from here on, or are saved when the process is already ending. */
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
  launchIntent ??= consumePendingUpdateLaunchIntent();
}

/** Once the workspaces are known: they decide which of the saved links are still of use. */
export function restorePendingUpdateLaunchIntent(): void {
  loadPendingUpdateLaunchIntent();
  for (const link of launchIntent?.args ?? []) {
    if (isSupportedPendingLaunchArgument(link)) void queueOrProcessDeepLink(link);
  }
}

/** The shell is shown: what has waited for it is done now, and later links at once. */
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
  // While the application starts, its workspaces are not known yet.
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
  if (isDeepLinkRoutingReady) return [];
  return [...getHeldDeepLinks(), ...getLaunchArguments(process.argv).filter(isLaunchLinkCandidate)];
}

/** For a link that is of no use. When it was meant as a sign-in's way back, its shape is told, never its values. */
function logUnusableAuthCallback(link: string): void {
  const url = parseSchemeLink(link);
  if (url?.hostname !== DESKTOP_APP_AUTH_CALLBACK_ACTION) return;
  logger.warn("[Desktop deep link] Ignored a sign-in callback Zorbel cannot use", {
    pathname: url.pathname.slice(0, MAX_LOGGED_PATH_LENGTH),
    hasQuery: url.search !== "",
    fragmentKeys: [...new URLSearchParams(url.hash.slice(1)).keys()].slice(0, MAX_LOGGED_FRAGMENT_KEYS),
  });
}
