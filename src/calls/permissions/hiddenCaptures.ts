import type { WebContents } from "electron";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { restartRenderer } from "../../serverView/views/loading/hungRenderer.ts";
import { captureWorkspaceDocumentLifetime } from "../../workspaceContents/documentLifetimes.ts";
import { hasScreenCaptureAccess } from "./screenCaptureAccess.ts";

/*
 * Electron asks for the "display-capture" permission in two cases that look the same. After `getDisplayMedia` it
 * then calls the display-media handler, which lets the user pick. But `getUserMedia` with a `chromeMediaSource`
 * constraint gets the screen at once, without a picker or any sign of the capture. So if the handler is not
 * called after a grant, the page is restarted.
 */

const logger = createLogger("serverView/permissions");

/**
 * Electron calls the handler while it is given the answer. The restart would end a call, so the checks leave
 * ample time for a later task. Counting them, rather than the time, leaves out what blocks the main process.
 */
const CHECK_INTERVAL_MS = 50;
const MAX_CHECKS = 10;

/** One entry for each grant whose display-media request has not come yet. */
const grantsByContents = new WeakMap<WebContents, symbol[]>();

/** Call before the page's "display-capture" request is granted. */
export async function expectDisplayMediaRequest(contents: WebContents): Promise<void> {
  const grant = Symbol("display-capture");
  const grants = grantsByContents.get(contents) ?? [];
  grantsByContents.set(contents, grants);
  grants.push(grant);
  const hasSameDocument = captureWorkspaceDocumentLifetime(contents);
  for (let check = 0; check < MAX_CHECKS; check += 1) {
    await sleep(CHECK_INTERVAL_MS);
    if (!grants.includes(grant) || !hasSameDocument()) return;
  }
  grants.length = 0;
  // macOS then shows the page no screen, and may have kept an ordinary request from the handler.
  if (!hasScreenCaptureAccess()) return;
  logger.error("A page captured the screen without the picker; restarting its renderer");
  restartRenderer(contents);
}

/** Call first in the display-media handler. */
export function noteDisplayMediaRequest(contents: WebContents): void {
  // The latest, so that a page cannot put off the end of a hidden capture by further requests.
  grantsByContents.get(contents)?.pop();
}
