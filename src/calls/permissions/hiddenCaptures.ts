import type { IpcMainEvent, WebContents } from "electron";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { createConcurrencyLimiter } from "../../lang/concurrency.shared.ts";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { restartRenderer } from "../../serverView/views/loading/hungRenderer.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { getScreenRecordingStatus } from "./screenCaptureAccess.ts";

/*
 * Electron asks for the "display-capture" permission in two cases that look the same. After `getDisplayMedia` it
 * then calls the display-media handler, which lets the user pick. But `getUserMedia` with a `chromeMediaSource`
 * constraint gets the screen at once, without a picker or any sign of the capture.
 *
 * So the permission is granted only while a synchronous message halts the page's scripts. They continue when the
 * handler is called. If it is not called, the page is restarted before a script could receive the screen.
 */

const logger = createLogger("serverView/permissions");

/** The main process sends a message on this channel, and the page replies with a synchronous one. */
const HALT_CHANNEL = "screen-sharing/halt";

/**
 * Electron calls the handler while it is given the answer, and needs nothing from the page for that. The restart
 * would end a call, so the checks leave ample time for a later task. Counting them, rather than the time, leaves
 * out what blocks the main process.
 */
const CHECK_INTERVAL_MS = 50;
const MAX_CHECKS = 20;

type Answer = (isGranted: boolean) => void;

/** Grants the "display-capture" requests of one page, one after the other. */
class DisplayCaptureGrants {
  readonly #contents: WebContents;
  readonly #waiting: Answer[] = [];
  readonly #inTurn = createConcurrencyLimiter(1);
  /** Set from a grant until the handler is called. Halts the page until its `returnValue` is set. */
  #halt: IpcMainEvent | undefined;

  constructor(contents: WebContents) {
    this.#contents = contents;
    contents.ipc.on(
      HALT_CHANNEL,
      createValidatedIpcListener(HALT_CHANNEL, (event) => void this.#inTurn(() => this.#grantNext(event))),
    );
    onDocumentGone(contents, () => {
      for (const answer of this.#waiting.splice(0)) answer(false);
      // The old document's process may also run other pages.
      this.letPageContinue();
    });
  }

  add(answer: Answer): void {
    this.#waiting.push(answer);
    this.#contents.send(HALT_CHANNEL);
  }

  async #grantNext(halt: IpcMainEvent): Promise<void> {
    const answer = isMainFrame(halt.senderFrame, this.#contents) ? this.#waiting.shift() : undefined;
    if (!answer) {
      halt.returnValue = null;
      return;
    }
    this.#halt = halt;
    answer(true);
    for (let check = 0; check < MAX_CHECKS && this.#halt === halt; check += 1) await sleep(CHECK_INTERVAL_MS);
    if (this.#halt !== halt) return;
    logger.error("A page captured the screen without the picker; restarting its renderer");
    restartRenderer(this.#contents);
  }

  letPageContinue(): void {
    if (this.#halt) this.#halt.returnValue = null;
    this.#halt = undefined;
  }
}

const grantsByContents = new WeakMap<WebContents, DisplayCaptureGrants>();

/** Answers a "display-capture" request that the page may make. */
export function grantDisplayCapture(contents: WebContents, answer: Answer): void {
  // Until macOS allows it, there is no screen to hide, and macOS may keep an ordinary request from the handler.
  if (!getScreenRecordingStatus()) {
    answer(true);
    return;
  }
  const grants = grantsByContents.get(contents) ?? new DisplayCaptureGrants(contents);
  grantsByContents.set(contents, grants);
  grants.add(answer);
}

/** Call first in the display-media handler. */
export function noteDisplayMediaRequest(contents: WebContents): void {
  grantsByContents.get(contents)?.letPageContinue();
}
