import type { WebContents } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { restartRenderer } from "../../serverView/views/loading/hungRenderer.ts";
import { captureWorkspaceDocumentLifetime } from "../../workspaceContents/documentLifetimes.ts";

/*
 * Electron asks for the "display-capture" permission in two cases that look the same. After `getDisplayMedia` it
 * then calls the display-media handler, which lets the user pick. But `getUserMedia` with a `chromeMediaSource`
 * constraint gets the screen at once, without a picker or any sign of the capture. So if the handler is not
 * called after a grant, the page is restarted before it can record anything.
 */

const logger = createLogger("serverView/permissions");

/** Electron calls the handler while it is given the answer. The delay allows for a later task. */
const HANDLER_DELAY_MS = 50;

/** One timer for each grant whose display-media request has not come yet. */
const timersByContents = new WeakMap<WebContents, NodeJS.Timeout[]>();

/** Call before the page's "display-capture" request is granted. */
export function expectDisplayMediaRequest(contents: WebContents): void {
  const timers = timersByContents.get(contents) ?? [];
  timersByContents.set(contents, timers);
  const hasSameDocument = captureWorkspaceDocumentLifetime(contents);
  const endCapture = () => {
    for (const timer of timers.splice(0)) clearTimeout(timer);
    if (!hasSameDocument()) return;
    logger.error("A page captured the screen without the picker; restarting its renderer");
    restartRenderer(contents);
  };
  timers.push(setTimeout(endCapture, HANDLER_DELAY_MS));
}

/** Call first in the display-media handler. */
export function noteDisplayMediaRequest(contents: WebContents): void {
  // The latest, so that a page cannot put off the end of a hidden capture by further requests.
  clearTimeout(timersByContents.get(contents)?.pop());
}
