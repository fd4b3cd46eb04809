import {
  persistInterruptedAuthenticationDuringShutdown,
  persistPendingUpdateLaunchIntent,
} from "./pendingLaunchIntent.ts";
import { isRelaunchUnderWay, isSystemShutdownPending, promoteQuitToRelaunch } from "./relaunch.ts";
import { isTerminalActionOwnedBy, runAgainAfterUpdateInstall } from "./terminalAction.ts";

/**
 * Called when the user opens links or launches the app. During shutdown, saves the request for the next
 * process and makes sure that the app starts again. Returns true if this process must not open the links, even
 * if saving them failed.
 */
export function preserveLaunchIntentDuringQuit(links: readonly string[]): boolean {
  if (isSystemShutdownPending()) {
    // The OS is shutting down and the next start may be days away, so do not save the links.
    persistInterruptedAuthenticationDuringShutdown(links);
    return true;
  }
  const isQuitting = isTerminalActionOwnedBy("quit");
  const isRelaunching = isTerminalActionOwnedBy("relaunch") && isRelaunchUnderWay();
  const isInstallingUpdate = isTerminalActionOwnedBy("update-install");
  if (!isQuitting && !isRelaunching && !isInstallingUpdate) return false;
  persistPendingUpdateLaunchIntent(links);
  if (isQuitting) promoteQuitToRelaunch();
  if (isInstallingUpdate) runAgainAfterUpdateInstall();
  return true;
}
