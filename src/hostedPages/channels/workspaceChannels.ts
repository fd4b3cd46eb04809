/*
 * Registers the handlers through which hosted pages ask the main process for clipboard writes,
 * settings, calls, tabs and integrations. Each group of channels has its own function returning an
 * undo, and `registerWorkspaceIpcHandlers` joins them into one. A request passes a frame check,
 * then checks on the page and, for some groups, on the window, before the work is handed to
 * another module. Depending on the channel, a refusal is a `false`, a null id, an ignored message
 * or an error, and pages can tell these apart.
 */
import { type BrowserWindow, clipboard, type IpcMainInvokeEvent, type WebContents } from "electron";
import { openCapturePermissionSettings } from "../../calls/capturePermissions.ts";
import { getMediaAccessNeverAsked } from "../../calls/permissions/osMediaAccess.ts";
import { isPipWindowFocusedForOpener } from "../../calls/pictureInPicture/pipRegistry.ts";
import { type DesktopIpcChannel, parseDesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import type { IpcHandler } from "../../ipc/gate.ts";
import { handle, handleOneWay, handleSync, handleUnvalidated, mainFrameOnly } from "../../ipc/handle.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import {
  WORKSPACE_CLIPBOARD_WRITE_CHANNEL,
  WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL,
  WORKSPACE_TOUCH_GESTURE_CHANNEL,
} from "../../ipc/schemas.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { openNotificationSettings } from "../../notifications/settingsPane.ts";
import { isActiveTrustedWorkspaceOpener } from "../../serverView/routing/trustedOpener.ts";
import { reportWorkspaceColorScheme } from "../../serverView/views/chromeScheme.ts";
import {
  bindOutgoingCall,
  cancelOutgoingCallIntent,
  consumeIncomingCallTabOpen,
  prepareOutgoingCall,
} from "../../workspaceContents/callIntents.ts";
import { setServerWebContentsUnsavedClip } from "../../workspaceContents/mediaOwnership.ts";
import {
  consumeWorkspaceUserGesture,
  markWorkspaceUserGesture,
} from "../../workspaceContents/userGestures.ts";
import {
  getActiveWorkspaceTabContents,
  getServerReferenceByWebContentsId,
  getServerUrlByWebContentsId,
  isServerTabContents,
} from "../../workspaceContents/workspaceContents.ts";
import {
  cancelDesktopIntegrationOAuth,
  getDesktopIntegrationOAuthLoopbackPort,
  prepareDesktopIntegrationOAuth,
  startDesktopIntegrationOAuth,
} from "../integrations/integrationOAuth.ts";
import { openUrlInNewWorkspaceTab } from "../navigation/newTabRouting.ts";
import { registerWorkspacePopupRetirementHandlers } from "../popups/popupRetirement.ts";
import { requestAppUpdate } from "./appUpdateRequest.ts";
import { recoverWorkspaceBoot } from "./bootRecovery.ts";
import { moveLiveSessionOutOfHome } from "./homeLiveSession.ts";

/*
 * The main-process side of the bridge. Hosted pages are not trusted, so each handler checks who is asking. The
 * user gesture is always checked last, so that a request refused for another reason does not spend it.
 */

const logger = createLogger("serverView/workspaceIpc");

/** True if the root window is visible, not minimised and focused. */
type ForegroundCheck = () => boolean;

/**
 * The handler gets the page as its first argument instead of the event. A request from a subframe
 * is rejected with an error, so a channel that must answer quietly cannot use this.
 */
function handleMainFrame<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: IpcHandler<Channel>,
): Undo {
  return handle(channel, handler, mainFrameOnly);
}

/** True for the page that the user sees and has just acted in. One gesture admits one request. */
function consumeTrustedGesture(page: WebContents): boolean {
  return isActiveTrustedWorkspaceOpener(page) && consumeWorkspaceUserGesture(page);
}

export function registerWorkspaceIpcHandlers(
  window: BrowserWindow,
  isRootWindowForeground: ForegroundCheck,
): Undo {
  // `isRootWindowForeground` is passed on as a function because focus changes: it has to be asked
  // at each request, not once at registration.
  return combineUndos(
    registerWorkspacePopupRetirementHandlers(),
    registerDesktopChannels(isRootWindowForeground),
    registerPageStateChannels(isRootWindowForeground),
    registerDialogChannel(window),
    registerCallChannels(),
    registerTabChannels(window),
    registerIntegrationChannels(),
  );
}

/** Requests that reach beyond the application, and so need its window, or the page's own, to be in front. */
function registerDesktopChannels(isForeground: ForegroundCheck): Undo {
  // A focused picture-in-picture window of the page stands in for the root window. The page must
  // still be the active one and have a gesture, and that gesture is spent only if the window test
  // has passed.
  const admit = (page: WebContents) =>
    (isForeground() || isPipWindowFocusedForOpener(page)) && consumeTrustedGesture(page);

  // Takes the raw event and arguments, and parses them itself, so that bad arguments or a subframe
  // give `false` like any other refusal instead of an error.
  async function handleWorkspaceClipboardWrite(
    { sender, senderFrame }: IpcMainInvokeEvent,
    ...args: unknown[]
  ) {
    const lookup = parseDesktopIpcArgs(WORKSPACE_CLIPBOARD_WRITE_CHANNEL, args);
    // The cheap tests come before `admit`, which spends the gesture. A text that fails parsing
    // leaves it for the next attempt.
    if (!lookup.success || !isMainFrame(senderFrame, sender) || !admit(sender)) return false;
    try {
      // The `await` keeps a rejected write inside the `try`. Returning the promise itself would
      // pass the failure on to the page.
      await clipboard.writeText(lookup.data[0]);
      return true;
    } catch (error) {
      logger.warn("Failed to write workspace clipboard text:", error);
      return false;
    }
  }

  // An update request needs the root window itself in front, so a focused picture-in-picture
  // window does not admit it. The query about media access asks for neither window nor gesture.
  return combineUndos(
    handleMainFrame(
      "workspace/open-capture-permission-settings",
      (page, source) => admit(page) && openCapturePermissionSettings(source),
    ),
    handleMainFrame("workspace/media-access-never-asked", getMediaAccessNeverAsked),
    handleMainFrame(
      "workspace/open-notification-settings",
      (page) => admit(page) && openNotificationSettings(),
    ),
    handleMainFrame("workspace/request-app-update", (page) => isForeground() && requestAppUpdate(page)),
    handleUnvalidated(WORKSPACE_CLIPBOARD_WRITE_CHANNEL, handleWorkspaceClipboardWrite),
  );
}

function registerPageStateChannels(isForeground: ForegroundCheck): Undo {
  // Compares workspaces and not pages, so a background tab gets `true` while another tab of its
  // workspace is active. A page that is not a server tab has no reference and gets `false`.
  function isWorkspaceForeground(page: WebContents): boolean {
    const reference = isServerTabContents(page) && getServerReferenceByWebContentsId(page.id);
    const active = getActiveWorkspaceTabContents();
    if (!reference || !active || !isForeground()) return false;
    return getServerReferenceByWebContentsId(active.id) === reference;
  }

  // One-way messages have no answer, so the last function given decides whether a message is acted
  // on or dropped. For touches it asks for the active page, because the mark made here later
  // admits requests that need a gesture. A colour scheme may come from any server tab, also one in
  // the background.
  return combineUndos(
    handleOneWay(
      WORKSPACE_TOUCH_GESTURE_CHANNEL,
      ({ sender }) => markWorkspaceUserGesture(sender),
      ({ sender, senderFrame }) => isMainFrame(senderFrame, sender) && isActiveTrustedWorkspaceOpener(sender),
    ),
    handleOneWay(
      WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL,
      ({ sender }, scheme) => reportWorkspaceColorScheme(sender, scheme),
      ({ sender, senderFrame }) => isMainFrame(senderFrame, sender) && isServerTabContents(sender),
    ),
    handleMainFrame("server-view/is-workspace-foreground", isWorkspaceForeground),
    handleMainFrame("clip/set-unsaved-state", setServerWebContentsUnsavedClip),
    handleMainFrame("server-view/get-url", ({ id }) => getServerUrlByWebContentsId(id)),
  );
}

/** Electron attaches a page's dialogs to the root window, also those that a click in its PiP window leads to. */
function registerDialogChannel(window: BrowserWindow): Undo {
  // The channel is synchronous, so the answer must be ready without waiting. The window needs to
  // be visible and not minimised, but not focused, and no gesture is spent.
  return handleSync(
    "workspace-view/can-show-dialog",
    (page) =>
      window.isVisible() &&
      !window.isMinimized() &&
      (isActiveTrustedWorkspaceOpener(page) || isPipWindowFocusedForOpener(page)),
    ({ sender, senderFrame }) => isMainFrame(senderFrame, sender),
  );
}

function registerCallChannels(): Undo {
  // Preparing spends the gesture and gives the page an id, which binding then ties to a meeting.
  // Binding needs no second gesture, as the meeting may be known only later. A refused preparation
  // is a null id and not an error.
  return combineUndos(
    handleMainFrame("outgoing-call/prepare", (page, kind) => ({
      intentId: consumeTrustedGesture(page) ? prepareOutgoingCall(page, kind) : null,
    })),
    handleMainFrame("outgoing-call/bind", (page, intentId, meetingHash) => ({
      accepted: isServerTabContents(page) && bindOutgoingCall(page, intentId, meetingHash),
    })),
    handleMainFrame("outgoing-call/cancel", cancelOutgoingCallIntent),
  );
}

function registerTabChannels(window: BrowserWindow): Undo {
  // Used twice: as the channel's name and as the label handed on with the URL.
  const openChannel = "server-view/open-url-in-new-tab";
  return combineUndos(
    handleMainFrame(openChannel, async (page, url, options) => {
      // A call's tab opens after a request to the service, by when the gesture has been spent on the call.
      const isAdmitted =
        isServerTabContents(page) && (consumeIncomingCallTabOpen(page, url) || consumeTrustedGesture(page));
      // Thrown so that the page's promise rejects. This channel has no answer that could carry a
      // refusal.
      if (!isAdmitted) throw new Error("Opening the workspace URL was declined");
      // Only a literal `true` opens the tab in the background, so missing options mean the
      // foreground.
      await openUrlInNewWorkspaceTab(window, page, url, openChannel, {
        background: options?.background === true,
      });
    }),
    handleMainFrame("server-view/move-live-session-to-tab", (page, url) =>
      moveLiveSessionOutOfHome(window, page, url),
    ),
    handleMainFrame("server-view/recover-workspace-boot", recoverWorkspaceBoot),
  );
}

function registerIntegrationChannels(): Undo {
  // Only preparing spends a gesture. The other three steps need just a server tab here, so one
  // click can carry the whole flow.
  return combineUndos(
    handleMainFrame(
      "server-view/prepare-integration-oauth",
      (page) =>
        isServerTabContents(page) && consumeTrustedGesture(page) && prepareDesktopIntegrationOAuth(page),
    ),
    handleMainFrame(
      "server-view/get-integration-oauth-loopback-port",
      (page) => isServerTabContents(page) && getDesktopIntegrationOAuthLoopbackPort(page),
    ),
    handleMainFrame(
      "server-view/start-integration-oauth",
      (page, url) => isServerTabContents(page) && startDesktopIntegrationOAuth(page, url),
    ),
    handleMainFrame("server-view/cancel-integration-oauth", (page) => {
      // `false` means that the page is not a server tab. `true` says only that the cancellation
      // was passed on, not that a flow was running.
      if (!isServerTabContents(page)) return false;
      cancelDesktopIntegrationOAuth(page);
      return true;
    }),
  );
}
