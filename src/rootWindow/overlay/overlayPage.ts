/*
 * Builds the web page that shows dialogs, loads it and brings it up to date. The restrictions on
 * navigation, actions, atom writes and keys are attached when the view is created, before anything
 * is loaded into it. Loading then waits for the document first and for the page's own ready signal
 * second. The replay of store values belongs after that, when the page can receive them.
 */
import path from "node:path";
import { app, type WebContents, WebContentsView } from "electron";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { getLocalAppUrl } from "../../ipc/localPages.ts";
import {
  createHardenedWebPreferences,
  isMainFrame,
  restrictWindowNavigation,
} from "../../ipc/pageSecurity.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isReportEnabledAtom } from "../../state/settings/settings.shared.ts";
import { markRendererAsTrustedDispatcher } from "../../store/actionBus.ts";
import { OVERLAY_WRITABLE_ATOM_KEYS } from "../../store/atomKeys.shared.ts";
import { atomChannel } from "../../store/atomSync.shared.ts";
import { restrictRendererAtomWrites } from "../../store/atomSync.ts";
import {
  createRestrictedOverlayState,
  OVERLAY_ORIGINATED_ACTIONS,
  projectOverlayAction,
} from "../../store/overlayProjection.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { clearCacheTargetWebContentsIdAtom, openDialogAtom } from "./openDialog.shared.ts";
import { isKeyForDialog } from "./overlayKeys.ts";
import { OVERLAY_READY_CHANNEL } from "./overlayReadiness.shared.ts";

export const logger = createLogger("serverView/overlay");

const OVERLAY_HTML_URL = getLocalAppUrl("overlay.html");
const OVERLAY_READY_TIMEOUT_MS = 10_000;

/** Creates the view that renders dialogs, with restricted access to state, actions and settings. */
export function createOverlayPage(): WebContentsView {
  const view = new WebContentsView({
    webPreferences: createHardenedWebPreferences({
      preload: path.join(app.getAppPath(), "app", "overlay.bridge.js"),
      autoplayPolicy: "user-gesture-required",
      backgroundThrottling: false,
      focusOnNavigation: false,
    }),
  });
  const { webContents } = view;
  // Compares the parsed form, so differences in spelling that URL parsing normalises do not
  // matter. A URL that cannot be parsed gives undefined and does not match.
  restrictWindowNavigation(webContents, (url) => tryParseUrl(url)?.href === OVERLAY_HTML_URL);
  markRendererAsTrustedDispatcher(webContents, {
    projectState: createRestrictedOverlayState,
    projectAction: projectOverlayAction,
    originatedActions: OVERLAY_ORIGINATED_ACTIONS,
  });
  restrictRendererAtomWrites(webContents, OVERLAY_WRITABLE_ATOM_KEYS);
  // Runs in the main process before the page sees the key. Preventing the event stops both the
  // page's key events and the menu shortcut.
  webContents.on("before-input-event", (event, input) => {
    if (!isKeyForDialog(input)) event.preventDefault();
  });
  webContents.on("console-message", ({ message }) => {
    if (message.startsWith("[overlay]")) logger.info(message);
  });
  return view;
}

/** Resolves when the page signals that it has rendered. Until then the overlay only dims the window. */
export async function loadOverlayPage(contents: WebContents): Promise<void> {
  // Listens before `loadURL` is called below, because the page may signal before the navigation
  // promise resolves. Signals from a subframe are not accepted.
  const ready = new Promise<void>((resolve) => {
    const onReady = createValidatedIpcListener(
      OVERLAY_READY_CHANNEL,
      () => resolve(),
      ({ senderFrame }) => isMainFrame(senderFrame, contents),
    );
    contents.ipc.on(OVERLAY_READY_CHANNEL, onReady);
  });
  // Shared by both waits below, so a renderer that dies in either one fails the load at once
  // instead of using up the timeout.
  const gone = new Promise<never>((_resolve, reject) => {
    const fail = () => reject(new Error("Overlay renderer was replaced before it became ready"));
    contents.once("destroyed", fail);
    contents.once("render-process-gone", fail);
  });
  // Each wait has its own limit: a document that takes 9 seconds still leaves the page a full 10
  // seconds to render.
  await withPromiseTimeout(
    Promise.race([contents.loadURL(OVERLAY_HTML_URL), gone]),
    OVERLAY_READY_TIMEOUT_MS,
    "Overlay navigation timed out",
  );
  await withPromiseTimeout(
    Promise.race([ready, gone]),
    OVERLAY_READY_TIMEOUT_MS,
    "Overlay renderer did not signal readiness",
  );
}

/** Sends the values that the page needs for its first dialog, in case it missed a broadcast while loading. */
export function replayOverlayBootstrapState(contents: WebContents): void {
  const targetId = desktopStore.get(clearCacheTargetWebContentsIdAtom);
  contents.send(atomChannel("openDialog"), desktopStore.get(openDialogAtom));
  contents.send(atomChannel("clearCacheTargetWebContentsId"), targetId);
  contents.send(`${atomChannel("isReportEnabled")}/value`, desktopStore.get(isReportEnabledAtom));
}
