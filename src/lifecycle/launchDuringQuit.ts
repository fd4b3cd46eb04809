import {
  persistInterruptedAuthenticationDuringShutdown,
  persistPendingUpdateLaunchIntent,
} from "./pendingLaunchIntent.ts";
import { isRelaunchUnderWay, isSystemShutdownPending, promoteQuitToRelaunch } from "./relaunch.ts";
import { isTerminalActionOwnedBy } from "./terminalAction.ts";

/**
 * Somebody opens links, or just the application, while it is ending: that is left to the next process, and a quit
 * becomes a relaunch so that there is one. True means that this process must not follow the links, even where they
 * could not be saved.
 */
export function preserveLaunchIntentDuringQuit(links: readonly string[]): boolean {
  if (isSystemShutdownPending()) {
    // The next start may be days away, and nobody would remember having asked for these.
    persistInterruptedAuthenticationDuringShutdown(links);
    return true;
  }
  const isQuitting = isTerminalActionOwnedBy("quit");
  const isRelaunching = isTerminalActionOwnedBy("relaunch") && isRelaunchUnderWay();
  if (!isQuitting && !isRelaunching && !isTerminalActionOwnedBy("update-install")) return false;
  persistPendingUpdateLaunchIntent(links);
  if (isQuitting) promoteQuitToRelaunch();
  return true;
}
