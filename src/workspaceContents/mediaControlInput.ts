import type { BrowserWindow, MouseInputEvent, WebContents } from "electron";
import { captureDocument } from "../ipc/pageSecurity.ts";
import { listenTo } from "../lang/listenTo.ts";
import { getElapsedMs } from "../lang/time.shared.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { captureShownDocument, captureWorkspaceDocumentLifetime } from "./documentLifetimes.ts";
import type { UserMediaType } from "./mediaOwnership.ts";
import { getServerReferenceByWebContentsId } from "./workspaceContents.ts";

/*
 * Tracks input on a call's controls outside its page: the picture-in-picture window, the call island and the
 * taskbar buttons. Such input lets the page turn on the microphone or camera while it is in the background.
 */

const INPUT_LIFETIME_MS = 5000;
const CLICK_MAX_TRAVEL_PX = 4;

interface MediaInputMark {
  /** 0 if there was no input, or it was forgotten. */
  lastInputAt: number;
  /** True while the control still belongs to the document that it was created for. */
  readonly isCurrent: () => boolean;
}

const inputByOpener = new Map<WebContents, MediaInputMark>();
const shellControlByOpener = new Map<WebContents, MediaInputMark>();
/** Maps a picture-in-picture window's page to the function that counts a press in it. */
const countPressByPage = new WeakMap<WebContents, () => void>();

function captureOpener(opener: WebContents): () => boolean {
  const serverReference = !opener.isDestroyed() && getServerReferenceByWebContentsId(opener.id);
  if (!serverReference) return () => false;
  const showsSameDocument = captureShownDocument(opener);
  return () => showsSameDocument() && getServerReferenceByWebContentsId(opener.id) === serverReference;
}

/** Calls `listener` for key presses and clicks. Dragging the window is not a click. */
function onPress(page: WebContents, listener: () => void): Undo {
  let pressedAt: { readonly x: number; readonly y: number } | undefined;
  const events = listenTo(page);
  events.on("before-input-event", (_event, { type, isAutoRepeat }) => {
    if (type === "keyDown" && !isAutoRepeat) listener();
  });
  events.on("before-mouse-event", (_event, mouse: MouseInputEvent) => {
    // Screen coordinates, because the window follows the pointer during a drag.
    const point = { x: mouse.globalX ?? mouse.x, y: mouse.globalY ?? mouse.y };
    if (mouse.type === "mouseDown") pressedAt = point;
    if (!pressedAt || (mouse.type !== "mouseMove" && mouse.type !== "mouseUp")) return;
    const isInPlace = Math.hypot(point.x - pressedAt.x, point.y - pressedAt.y) <= CLICK_MAX_TRAVEL_PX;
    if (!isInPlace || mouse.type === "mouseUp") pressedAt = undefined;
    if (isInPlace && mouse.type === "mouseUp") listener();
  });
  return events.stop;
}

/** Counts a touch, or other press that only the picture-in-picture window's page can see. */
export function countPipPress(page: WebContents): void {
  countPressByPage.get(page)?.();
}

/** Counts input in the opener's picture-in-picture window until either of the two is gone. */
export function bindPipMediaInput(opener: WebContents, window: BrowserWindow, onInput: () => void): void {
  const page = window.webContents;
  // A window that is closing after its opener has navigated still receives input.
  const isOpenerDocumentAlive = captureWorkspaceDocumentLifetime(opener);
  /** Compares both documents with those of the last input. */
  let hasSameDocuments = () => false;
  const mark: MediaInputMark = {
    lastInputAt: 0,
    isCurrent: () =>
      !window.isDestroyed() &&
      !page.isDestroyed() &&
      window.isVisible() &&
      !window.isMinimized() &&
      page.getURL() === "about:blank" &&
      isOpenerDocumentAlive() &&
      hasSameDocuments(),
  };
  inputByOpener.set(opener, mark);

  const countPress = () => {
    // Not captured earlier: 'did-navigate' for the blank document can come after the window is shown, and the
    // opener changes its URL while the window is open.
    const isSameOpener = captureOpener(opener);
    const isSamePipDocument = captureDocument(page);
    hasSameDocuments = () => isSameOpener() && isSamePipDocument();
    if (!mark.isCurrent()) return;
    mark.lastInputAt = Date.now();
    onInput();
  };
  countPressByPage.set(page, countPress);

  const openerEvents = listenTo(opener);
  const windowEvents = listenTo(window);
  const unbind = combineUndos(openerEvents.stop, windowEvents.stop, onPress(page, countPress), () => {
    countPressByPage.delete(page);
    if (inputByOpener.get(opener) === mark) inputByOpener.delete(opener);
  });
  openerEvents.once("destroyed", unbind);
  windowEvents.once("closed", unbind);
}

/** Records that the user turned on the microphone or camera from the call island or a taskbar button. */
export function markShellControlMediaInput(opener: WebContents, isControlCurrent: () => boolean): void {
  const isSameOpener = captureOpener(opener);
  const isCurrent = () => isSameOpener() && isControlCurrent();
  if (!isCurrent()) return;
  if (!shellControlByOpener.has(opener)) opener.once("destroyed", () => shellControlByOpener.delete(opener));
  shellControlByOpener.set(opener, { lastInputAt: Date.now(), isCurrent });
}

/**
 * If there was recent input, returns a function that tells whether it still counts. That function has no age
 * limit, because the user may take any time over an OS prompt.
 */
export function getPipMediaPermissionContinuation(
  opener: WebContents,
  types: readonly UserMediaType[],
): (() => boolean) | undefined {
  if (types.length === 0) return undefined;
  for (const marks of [inputByOpener, shellControlByOpener]) {
    const mark = marks.get(opener);
    if (!mark || getElapsedMs(mark.lastInputAt) > INPUT_LIFETIME_MS) continue;
    const stillCounts = () => marks.get(opener) === mark && mark.lastInputAt > 0 && mark.isCurrent();
    if (stillCounts()) return stillCounts;
  }
  return undefined;
}

export function forgetAllPipMediaInput(): void {
  for (const mark of [...inputByOpener.values(), ...shellControlByOpener.values()]) mark.lastInputAt = 0;
}
