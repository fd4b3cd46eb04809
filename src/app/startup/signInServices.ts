/*
 * Connects start-up to the sign-in code. Callbacks that arrive at the loopback server are passed
 * to the browser sign-in, and the root window is brought forward when one is accepted. The retry
 * of unconfirmed sign-outs is separate and shares no state with this.
 */
import { app } from "electron";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { appAuthLoopback, consumePalvixOAuthLoopbackCallback } from "../../palvix/signIn/browserSignIn.ts";
import type { LoopbackCallbackResult } from "../../palvix/signIn/loopback/loopbackRequests.ts";
import { retryPendingPalvixRevocations } from "../../palvix/tokens/revocationQueue.ts";
import {
  isDesktopAppAuthProtocolRegistered,
  onDeepLinkRegistrationLost,
} from "../../platform/protocolRegistration.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";

const logger = createLogger("main");

/** Lets sign-ins return through the loopback server wherever the app's URL scheme cannot be relied on. */
export function setupAppAuthLoopback(): void {
  if (isAppAuthLoopbackRequired()) startAppAuthLoopback();
  // Also covers a registration that is lost later. Where the loopback was already required, this
  // registers the same handler again.
  onDeepLinkRegistrationLost(startAppAuthLoopback);
}

/**
 * Windows and unpackaged builds need the loopback in any case, and a packaged macOS app does not
 * need it at the start. On other platforms, such as Linux, it depends on whether the URL scheme is
 * registered.
 */
function isAppAuthLoopbackRequired(): boolean {
  if (process.platform === "win32" || !app.isPackaged) return true;
  return process.platform !== "darwin" && !isDesktopAppAuthProtocolRegistered();
}

function startAppAuthLoopback(): void {
  appAuthLoopback.registerWindowsAppAuthLoopbackHandler(handleAppAuthLoopbackCallback);
}

function handleAppAuthLoopbackCallback(params: URLSearchParams): LoopbackCallbackResult {
  // Checked before the callback is consumed, so a refused one never reaches the sign-in code.
  if (isTerminalActionActive()) {
    logger.warn("[Desktop app-auth] Refused a loopback callback during a terminal action");
    return false;
  }
  const result = consumePalvixOAuthLoopbackCallback(params);
  // Only `false` stands for a refusal. The result is returned without waiting for the window, so a
  // failure to reveal it does not affect the sign-in.
  if (result !== false) {
    revealRootWindowForUserActivation().catch((error) =>
      logger.warn("[Desktop app-auth] Root window focus failed", error),
    );
  }
  return result;
}

/** Retries the sign-outs that the service has not confirmed. Start-up does not wait for it. */
export function startRevocationRetry(): void {
  retryPendingPalvixRevocations().catch((error) =>
    logger.warn("[Startup] Pending Zorbel session revocation will retry", errorLogFields(error)),
  );
}
