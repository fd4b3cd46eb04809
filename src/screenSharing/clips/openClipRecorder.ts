/*
 * Opens the recorder in the workspace's page, by asking the page first and navigating if it does
 * not answer. The launch remembers the workspace, the page and its document at the start. It waits
 * several times, for the window and for the answer, and after these waits compares them with the
 * current ones, so that it does not navigate a page the user has moved on to. Failures are logged
 * and not passed on, because the click listener does not wait for the result.
 */
import type { WebContents } from "electron";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getRootWindow } from "../../rootWindow/rootWindow.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { workspacePaths } from "../../servers/tabMatching.shared.ts";
import { routeInternalWorkspaceUrl } from "../../serverView/routing/workspaceRouting.ts";
import {
  getWorkspaceReference,
  resolveServerReferenceToActualUrl,
} from "../../serverView/serverReferences.ts";
import { isWorkspaceShutdownPending } from "../../serverView/views/registry.ts";
import { getRecordingClipTake } from "../../state/live/captureState.ts";
import { MENU_BAR_RECORD_CLIP_CLICKED } from "../../store/actions.shared.ts";
import { listen } from "../../store/store.shared.ts";
import { captureWorkspaceDocumentLifetime } from "../../workspaceContents/documentLifetimes.ts";
import { getActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("ui/clipRecorderLaunch");

const OPEN_ACK_TIMEOUT_MS = 4000;

/** Opens the recorder when the user asks for it in the application menu or the tray menu. */
export function listenForRecordClipClicks(): Undo {
  return listen(MENU_BAR_RECORD_CLIP_CLICKED, () => void openClipRecorder());
}

/** Opens the clip recorder of the selected workspace, which is part of its web app. */
export async function openClipRecorder(): Promise<void> {
  if (getRecordingClipTake()) {
    logger.info("A clip is already being recorded; not opening another recorder");
    return;
  }
  const reference = getWorkspaceReference();
  if (!reference) return;
  const page = getActiveWorkspaceTabContents();
  // Without a page there is no document to compare. `isCurrent` then still requires that no page
  // has become active.
  const hasSameDocument = page ? captureWorkspaceDocumentLifetime(page) : () => true;
  const isCurrent = () =>
    !isWorkspaceShutdownPending() &&
    getWorkspaceReference() === reference &&
    getActiveWorkspaceTabContents() === page &&
    hasSameDocument();
  try {
    await revealRootWindowForUserActivation();
    if (!isCurrent()) return;
    // A crashed or loading page cannot answer, so the 4 s of waiting are spared and the recorder
    // is loaded at once.
    const canAnswer = page && !page.isCrashed() && !page.isLoadingMainFrame();
    if (canAnswer && (await askActivePageToOpen(page))) return;
    // Up to 4 s may have passed since the last test.
    if (isCurrent()) await navigateToRecorder(reference, isCurrent);
  } catch (error) {
    logger.warn("Failed to open the clip recorder", error);
  }
}

/** Resolves to false if the page does not answer, for example because it has no recorder. */
async function askActivePageToOpen(page: WebContents): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  // The third argument is what `resolve` gets when the time is up: false, for no answer. The timer
  // does not keep the process running.
  const timer = setTimeout(resolve, OPEN_ACK_TIMEOUT_MS, false).unref();
  const messages = listenTo(page.ipc);
  // Listening starts before the message is sent, so that even an immediate answer is heard. An
  // answer from a subframe is ignored, and the wait goes on until the timeout.
  messages.on(
    "clip-recorder/open-ack",
    createValidatedIpcListener(
      "clip-recorder/open-ack",
      () => resolve(true),
      ({ senderFrame }) => isMainFrame(senderFrame, page),
    ),
  );
  try {
    page.send("clip-recorder/open");
    // The `await` matters: without it, `finally` would clear the timer and the listener at once,
    // and the promise would never settle.
    return await promise;
  } catch (error) {
    logger.warn("Failed to ask the page for its clip recorder", error);
    return false;
  } finally {
    clearTimeout(timer);
    messages.stop();
  }
}

async function navigateToRecorder(reference: string, isCurrent: () => boolean): Promise<void> {
  const workspaceUrl = resolveServerReferenceToActualUrl(reference);
  if (!workspaceUrl) {
    logger.warn("Failed to resolve the active workspace for clip recording");
    return;
  }
  const recorderUrl = new URL(workspacePaths.clipRecorder, workspaceUrl).href;
  const window = await getRootWindow();
  // Getting the window is another wait, during which it may be closed or the user may move on.
  if (window.isDestroyed() || !isCurrent()) return;
  const route = { fallbackServerUrl: workspaceUrl, preferredServerReference: reference };
  // The second route is tried only if the first returns false, for example because the home tab is
  // in a meeting. It opens the same URL in a tab.
  const isRouted =
    routeInternalWorkspaceUrl(window, recorderUrl, { ...route, reason: "record-clip" }) ||
    routeInternalWorkspaceUrl(window, recorderUrl, {
      ...route,
      reason: "record-clip-fallback-tab",
      openInTab: true,
    });
  if (!isRouted) logger.warn("Failed to route clip recording to the active workspace");
}
