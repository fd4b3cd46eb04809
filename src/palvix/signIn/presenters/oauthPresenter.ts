/*
 * Picks the surface on which a macOS sign-in appears and tells both surfaces when that sign-in
 * ends. Elsewhere nothing is installed and the presenter already in place stays. Failures of the
 * app window and the browser reject `present`, whereas a system session returns at once and deals
 * with its own failures later.
 */
import { createLogger } from "../../../logging/logger.shared.ts";
import { isAsWebAuthSessionAvailable } from "../../../platform/nativeHelpers/asWebAuthSession.ts";
import { setPalvixOAuthPresenter } from "../browserSignIn.ts";
import { AppleSignInWindows } from "./appleSignInWindows.ts";
import { handOffToBrowser } from "./browserHandoff.ts";
import { SystemAuthSessions } from "./systemAuthSessions.ts";

const logger = createLogger("palvix/oauthPresenter");

/** On macOS, shows sign-ins in an app window (Apple) or the system's web-authentication sheet (the rest). */
export function installPalvixOAuthPresenter(): void {
  if (process.platform !== "darwin") return;
  logger.info("Installing sign-in presenter", {
    surface: "ASWebAuthenticationSession (loaded on first use)",
    appleSurface: "app-window",
  });
  const appleWindows = new AppleSignInWindows();
  const systemSessions = new SystemAuthSessions();
  setPalvixOAuthPresenter({
    async present(url, context) {
      if (context.provider === "apple") await appleWindows.presentAppleSignInWindow(url, context.state);
      else if (isAsWebAuthSessionAvailable()) systemSessions.presentThroughSystemAuthSession(url, context);
      else await handOffToBrowser(url, context.state);
    },
    // Both surfaces are told because the hook receives only the state, not which one was used.
    // `settle` ignores a state it does not know.
    onSettled(state) {
      systemSessions.settle(state);
      appleWindows.closeAppleSignInWindow(state);
    },
  });
}
