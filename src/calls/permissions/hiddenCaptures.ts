import type { IpcMainEvent, WebContents } from "electron";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { restartRenderer } from "../../serverView/views/loading/hungRenderer.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { hasScreenCaptureAccess } from "./screenCaptureAccess.ts";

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
const MAX_CHECKS = 40;

type Answer = (isGranted: boolean) => void;

/** Grants the "display-capture" requests of one page, one after the other. */
class DisplayCaptureGrants {
  readonly #contents: WebContents;
  readonly #waiting: Answer[] = [];
  /** The message that halts the page until its `returnValue` is set. */
  #halt: IpcMainEvent | undefined;

  constructor(contents: WebContents) {
    this.#contents = contents;
    contents.ipc.on(
      HALT_CHANNEL,
      createValidatedIpcListener(
        HALT_CHANNEL,
        (event) => void this.#grantNext(event),
        ({ senderFrame }) => isMainFrame(senderFrame, contents),
      ),
    );
    onDocumentGone(contents, () => {
      this.#halt = undefined;
      for (const answer of this.#waiting.splice(0)) answer(false);
    });
  }

  add(answer: Answer): void {
    this.#waiting.push(answer);
    this.#contents.send(HALT_CHANNEL);
  }

  async #grantNext(halt: IpcMainEvent): Promise<void> {
    this.#halt = halt;
    const answer = this.#waiting.shift();
    if (answer) answer(true);
    else this.letPageContinue();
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
  if (!hasScreenCaptureAccess()) {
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
