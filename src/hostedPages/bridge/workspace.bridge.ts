/*
 * Works out what kind of frame it runs in and starts the features meant for that kind. A
 * picture-in-picture window gets press reports and its controls, any other frame gets
 * `window.close` protected, and only a workspace page goes on to the page features and the API. A
 * failed step does not stop the ones after it, and two requests to the main process wait for an
 * idle moment.
 */
import { contextBridge } from "electron";
import { createTranscriptionCache } from "./api/transcriptionApi.bridge.ts";
import { createWorkspaceBridge } from "./api/workspaceApi.bridge.ts";
import { logger } from "./bridgeLog.bridge.ts";
import { installCaptureObserver } from "./captureObserver.bridge.ts";
import { installPipOpenBoundaryInMainWorld } from "./documentPip.bridge.ts";
import { reportPipPresses, reportPresses, takeOverHistoryButtons } from "./inputReports.bridge.ts";
import { getFrameKind } from "./launchArguments.bridge.ts";
import { installLinkInterception } from "./linkInterception.bridge.ts";
import { followOsNotificationPermission, installNotifications } from "./notificationPermission.bridge.ts";
import { dismissUnseenDialogs } from "./pageDialogs.bridge.ts";
import {
  insertWindowsWorkspaceStyles,
  installBootRetryHandler,
  protectWorkspaceCloseBoundary,
  reportPageLeaving,
} from "./pageIntegration.bridge.ts";
import {
  exposePipControls,
  exposePipOpener,
  followWorkspaceVisibility,
  installPipBootstrap,
} from "./pictureInPicture.bridge.ts";
import { discoverWorkspaceServerUrl } from "./serverUrl.bridge.ts";
import { installWorkspaceBoundary } from "./workspaceBoundary.bridge.ts";

/* Entry point of the bridge script. It runs before every hosted page's first script, so keep it quick. */

const MAX_DISCOVERY_DELAY_MS = 500;

/** A step that fails leaves the page without that one feature. */
function runStep(description: string, step: () => unknown): void {
  // Only what a step throws before it returns is caught. The result is not awaited, so an
  // asynchronous step has to handle its own rejections.
  try {
    step();
  } catch (error) {
    logger.warn(`[Zorbel] Failed to ${description}`, error);
  }
}

/**
 * These two calls are outside `runStep`, so an error in either ends the script before any step
 * runs.
 */
const transcriptionCache = createTranscriptionCache();
const frameKind = getFrameKind();

if (frameKind === "picture-in-picture") {
  runStep("report presses", reportPipPresses);
  runStep("expose the PiP controls", exposePipControls);
} else runStep("protect the workspace close boundary", protectWorkspaceCloseBoundary);

// A subframe skips this block, so protecting `window.close` is its only step.
if (frameKind === "workspace-page") {
  runStep("report presses", reportPresses);
  runStep("take over the mouse's history buttons", takeOverHistoryButtons);
  runStep("intercept links", installLinkInterception);
  runStep("handle the boot retry button", installBootRetryHandler);
  runStep("draw the workspace boundary", installWorkspaceBoundary);
  runStep("insert the Windows styles", insertWindowsWorkspaceStyles);
  runStep("dismiss unseen dialogs", dismissUnseenDialogs);
  runStep("observe media capture", installCaptureObserver);
  runStep("install the native PiP open boundary", () =>
    contextBridge.executeInMainWorld({ func: installPipOpenBoundaryInMainWorld }),
  );
  runStep("install the PiP bootstrap", installPipBootstrap);
  runStep("follow the workspace visibility", followWorkspaceVisibility);
  runStep("expose the PiP opener", exposePipOpener);
  runStep("report navigations", reportPageLeaving);
  // The API object is built inside the step, so an error while building it is caught as well.
  runStep("expose the workspace API", () =>
    contextBridge.exposeInMainWorld("Zorbel", createWorkspaceBridge(transcriptionCache)),
  );
  runStep("install the notification class", installNotifications);
  // The first invoke builds schemas, which the page's first script should not have to wait for.
  requestIdleCallback(discoverWorkspaceServerUrl, { timeout: MAX_DISCOVERY_DELAY_MS });
  // Comes after the step that installs the notification class, which a new permission has to
  // reach. The timeout keeps a busy page from putting it off for long.
  requestIdleCallback(followOsNotificationPermission, { timeout: MAX_DISCOVERY_DELAY_MS });
}
