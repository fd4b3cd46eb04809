import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import { openExternal } from "../../../state/settings/externalProtocols.ts";
import { PALVIX_LOGIN_SURFACE_NOTICE } from "../../../store/actions.shared.ts";
import { isPalvixOAuthRequestPending } from "../browserSignIn.ts";

const logger = createLogger("palvix/oauthPresenter");

/** Opens a sign-in in the system browser, and lets the sign-in screen tell the user where it went. */
export function handOffToBrowser(url: string, state: string): Promise<void> {
  notifyBrowserHandoff(state);
  return openExternal(url);
}

function notifyBrowserHandoff(state: string): void {
  if (!isPalvixOAuthRequestPending(state)) return;
  try {
    getLiveRootWindow()?.webContents.send(PALVIX_LOGIN_SURFACE_NOTICE, { notice: "browser-handoff" });
  } catch (error) {
    logger.warn("Could not surface the handoff notice", errorLogFields(error));
  }
}
