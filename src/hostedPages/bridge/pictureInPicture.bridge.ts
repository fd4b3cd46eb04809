/*
 * Connects hosted pages and picture-in-picture windows to the main process. A page that opens such
 * a window gets the polyfill, the visibility updates and the opener, while the window's own
 * document gets the controls. Calls from either side go through `invokeValidated`, and a
 * visibility message from the main process is parsed before its value enters the page's world.
 */
import { contextBridge } from "electron";
import { PIP_LAYOUT_SIZES } from "../../calls/pictureInPicture/pipProtocol.shared.ts";
import { parseDesktopIpcArgs, parseDesktopIpcResult } from "../../ipc/contracts.shared.ts";
import { subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import { PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL, PIP_VISIBILITY_CHANNEL } from "../../ipc/schemas.shared.ts";
import { type FirstArgument, invokeValidated } from "../../ipc/workspaceCalls.bridge.ts";
import { logger } from "./bridgeLog.bridge.ts";
import { installDocumentPipPolyfill, installWorkspaceVisibilityInMainWorld } from "./documentPip.bridge.ts";

/** Installs what a hosted page needs to open a picture-in-picture window. */
export function installPipBootstrap(): void {
  contextBridge.executeInMainWorld({ func: installDocumentPipPolyfill, args: [PIP_LAYOUT_SIZES] });
  contextBridge.executeInMainWorld({ func: installWorkspaceVisibilityInMainWorld });
}

export function followWorkspaceVisibility(): void {
  subscribeToMain(PIP_VISIBILITY_CHANNEL, (...args) => {
    const lookup = parseDesktopIpcArgs(PIP_VISIBILITY_CHANNEL, args);
    if (!lookup.success) return;
    try {
      // The optional call makes this a no-op in a page that has not defined the function.
      contextBridge.executeInMainWorld({
        func: (state: string) =>
          (
            window as { __desktopSetAutoPipVisibility?: (state: string) => void }
          ).__desktopSetAutoPipVisibility?.(state),
        args: [lookup.data[0]],
      });
    } catch (error) {
      logger.warn("[Zorbel] Failed to synchronize workspace visibility", error);
    }
  });
}

export function exposePipOpener(): void {
  contextBridge.exposeInMainWorld("DesktopPipOpener", {
    async authorizeWindowOpen(): Promise<boolean> {
      const answer = await invokeValidated(PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL);
      // An answer that does not fit the channel's schema counts as a refusal. A failed call is not
      // caught, so the page's promise rejects.
      const lookup = parseDesktopIpcResult(PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL, answer);
      return lookup.success && lookup.data;
    },
  });
}

/** Exposes the controls of a picture-in-picture window to its own document. */
export function exposePipControls(): void {
  // Each method names its channel and passes on at most one argument, so the page can neither
  // choose a channel nor add arguments.
  contextBridge.exposeInMainWorld("DesktopPip", {
    getState: () => invokeValidated("pip/get-state"),
    minimize: () => invokeValidated("pip/minimize"),
    toggleLayout: () => invokeValidated("pip/toggle-layout"),
    setLayout: (layout: FirstArgument<"pip/set-layout">) => invokeValidated("pip/set-layout", layout),
    expand: () => invokeValidated("pip/expand"),
    dragWindow: (phase: FirstArgument<"pip/window-drag">) => invokeValidated("pip/window-drag", phase),
  });
}
