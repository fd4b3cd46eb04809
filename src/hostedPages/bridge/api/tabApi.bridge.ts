import { parseDesktopIpcArgs, parseDesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import { subscribeToMain } from "../../../ipc/mainMessages.bridge.ts";
import { WORKSPACE_CLIPBOARD_WRITE_CHANNEL } from "../../../ipc/schemas.shared.ts";
import { invokeValidated } from "../../../ipc/workspaceCalls.bridge.ts";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";

async function writeTextToClipboard(text: string): Promise<boolean> {
  const isAllowed =
    parseDesktopIpcArgs(WORKSPACE_CLIPBOARD_WRITE_CHANNEL, [text]).success &&
    navigator.userActivation.isActive &&
    document.visibilityState === "visible" &&
    document.hasFocus();
  if (!isAllowed) throw new Error("Clipboard writes require a focused workspace and an active user gesture");
  const answer = await invokeValidated(WORKSPACE_CLIPBOARD_WRITE_CHANNEL, text);
  const lookup = parseDesktopIpcResult(WORKSPACE_CLIPBOARD_WRITE_CHANNEL, answer);
  return lookup.success && lookup.data;
}

export const tabMembers = {
  writeTextToClipboard,
  openUrlInNewTab: (url: string) => invokeValidated("server-view/open-url-in-new-tab", url),
  isHomeView: process.argv.includes("--zorbel-home-view"),
  moveLiveSessionToTab: (url: string) => invokeValidated("server-view/move-live-session-to-tab", url),
  beginPopupRetirement: () => invokeValidated("server-view/begin-popup-retirement"),
  completePopupRetirement: (nonce: string) => invokeValidated("server-view/complete-popup-retirement", nonce),
};

/** The verifier arrives just before the link that it belongs to, and is handed over at most once. */
function onIntegrationOAuthDeepLink(callback: (url: string, codeVerifier?: string) => void): Undo {
  let heldVerifier: string | undefined;
  return combineUndos(
    subscribeToMain("integration-oauth/code-verifier", (verifier) => {
      heldVerifier = typeof verifier === "string" ? verifier : undefined;
    }),
    subscribeToMain("integration-oauth/deep-link", (url) => {
      if (typeof url !== "string") return;
      const verifier = heldVerifier;
      heldVerifier = undefined;
      callback(url, verifier);
    }),
    () => {
      heldVerifier = undefined;
    },
  );
}

export const integrationMembers = {
  cancelIntegrationOAuth: () => invokeValidated("server-view/cancel-integration-oauth"),
  prepareIntegrationOAuth: () => invokeValidated("server-view/prepare-integration-oauth"),
  getIntegrationOAuthLoopbackPort: () => invokeValidated("server-view/get-integration-oauth-loopback-port"),
  startIntegrationOAuth: (url: string) => invokeValidated("server-view/start-integration-oauth", url),
  onIntegrationOAuthDeepLink,
};
