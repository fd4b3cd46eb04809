/*
 * Keeps deep links in order in two stages. Until the shell is ready they wait in a list, which the
 * caller later empties and feeds to the second stage, a promise chain that handles one link at a
 * time. Both stages skip duplicates and hold at most 32 links, but a full list drops its oldest
 * link while a full chain refuses the new one.
 */
import { preserveLaunchIntentDuringQuit } from "../../lifecycle/launchDuringQuit.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { isSupportedPendingLaunchArgument } from "./deepLinkForms.ts";
import { processDeepLink } from "./deepLinkRouting.ts";

const logger = createLogger("deepLinks");

const MAX_PENDING_DEEP_LINKS = 32;

/** Links received before the shell was ready, oldest first. */
const pendingDeepLinks: string[] = [];
/** Links that are queued for processing or being processed. */
const processingDeepLinks = new Set<string>();
let deepLinkProcessingTail = Promise.resolve();

export function holdDeepLinkUntilShellReady(link: string): void {
  // A repeated link keeps its original place in the order.
  if (pendingDeepLinks.includes(link)) return;
  if (pendingDeepLinks.push(link) > MAX_PENDING_DEEP_LINKS) {
    pendingDeepLinks.shift();
    logger.warn("Pending deep-link queue reached its bounded capacity");
  }
}

export function getHeldDeepLinks(): readonly string[] {
  return pendingDeepLinks;
}

export function takeHeldDeepLinks(): string[] {
  return pendingDeepLinks.splice(0);
}

/**
 * Processes links serially, in arrival order. Resolves when all links queued so far are done. Never rejects.
 */
export function processDeepLinkAfterShellReady(link: string): Promise<void> {
  // A skipped link still returns the current tail, so a caller that awaits it waits for the links
  // queued earlier.
  if (!isSupportedPendingLaunchArgument(link) || processingDeepLinks.has(link)) return deepLinkProcessingTail;
  if (processingDeepLinks.size >= MAX_PENDING_DEEP_LINKS) {
    logger.warn("Ready-state deep-link queue reached its bounded capacity");
    return deepLinkProcessingTail;
  }
  processingDeepLinks.add(link);
  // The catch keeps one failure from blocking later links. The link leaves the set even on
  // failure, so it can be queued again afterwards.
  deepLinkProcessingTail = deepLinkProcessingTail
    .then(() => revealAndProcess(link))
    .catch((error) => logger.error("Failed to process deep link:", error))
    .finally(() => processingDeepLinks.delete(link));
  return deepLinkProcessingTail;
}

async function revealAndProcess(link: string): Promise<void> {
  if (preserveLaunchIntentDuringQuit([link])) return;
  await revealRootWindowForLink();
  // Checked again because a quit may begin while the window is being revealed.
  if (preserveLaunchIntentDuringQuit([link])) return;
  await processDeepLink(link);
}

export function revealRootWindowForLink(): Promise<void> {
  return revealRootWindowForUserActivation().catch((error) =>
    logger.warn("Root window focus failed while processing deep link", error),
  );
}
