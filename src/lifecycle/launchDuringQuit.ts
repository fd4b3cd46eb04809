import {
  persistInterruptedAuthenticationDuringShutdown,
  persistPendingUpdateLaunchIntent,
} from "./pendingLaunchIntent.ts";
import { isSystemShutdownPending, promoteQuitToRelaunch } from "./relaunch.ts";
import { isTerminalActionActive, isTerminalActionOwnedBy } from "./terminalAction.ts";

/**
 * Called when the user opens links or launches the app. During shutdown, saves the request for the next
 * process, and turns a quit into a relaunch. Returns true if this process must not open the links, even
 * if saving them failed.
 */
export function preserveLaunchIntentDuringQuit(links: readonly string[]): boolean {
  if (isSystemShutdownPending()) {
    // The OS is shutting down and the next start may be days away, so do not save the links.
    persistInterruptedAuthenticationDuringShutdown(links);
    return true;
  }
  if (!isTerminalActionActive()) return false;
  persistPendingUpdateLaunchIntent(links);
  if (isTerminalActionOwnedBy("quit")) promoteQuitToRelaunch();
  return true;
}
