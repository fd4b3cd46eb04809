import { createEvent, emitSafely, emitVetoable } from "../../shell/shellEvents.ts";
import type { Report } from "../inPage/worldSettings.ts";
import { drawSource, requestDisplayMedia } from "../media/displayCapture.ts";
import type { Page } from "./chromiumPage.ts";
import { WebFrameMain } from "./webFrameMain.ts";

type Playback = Omit<Extract<Report, { type: "playing" }>, "type">;

const SILENCE: Playback = { players: 0, audible: false };

/** Handles the reports from inPage/reportSender.ts: title, close, full screen, media and permissions. */
export class Reports {
  readonly #page: Page;
  /** The media that each frame is playing, by frame id. */
  readonly #playing = new Map<string, Playback>();
  readonly #markers = new Map<string, PromiseWithResolvers<void>>();
  title = "";
  hasBeforeUnloadHandler = false;

  constructor(page: Page) {
    this.#page = page;
  }

  get isAudible(): boolean {
    return [...this.#playing.values()].some(({ audible }) => audible);
  }

  receive(frame: WebFrameMain, message: string): void {
    const report = JSON.parse(message) as Report;
    const { contents, host } = this.#page;
    switch (report.type) {
      case "title":
        this.title = report.title;
        emitSafely(contents, "page-title-updated", createEvent(), contents.getTitle(), report.title !== "");
        break;
      case "close":
        host.closeRequestedByPage();
        break;
      case "bounds":
        if (!emitVetoable(contents, "content-bounds-updated", report.bounds))
          host.boundsRequestedByPage(report.bounds);
        break;
      case "contextMenu":
        void this.#page.contextMenu.request(frame, report, report.source);
        break;
      case "externalNavigation":
        this.#page.navigation.leaveFor(WebFrameMain.documentOf(frame)!.frameId, report.url);
        break;
      case "fullScreen":
        emitSafely(contents, report.entered ? "enter-html-full-screen" : "leave-html-full-screen");
        break;
      case "permission":
        void this.#answer(frame, report, () =>
          this.#page.permissions.request(frame, report.permission, report.details),
        );
        break;
      case "displayMedia":
        void this.#answer(frame, report, () => requestDisplayMedia(this.#page, frame, report));
        break;
      case "sourcePicture":
        void this.#answer(frame, report, () => drawSource(report.source).catch(() => null));
        break;
      case "playing":
        this.#play(WebFrameMain.documentOf(frame)!.frameId, report);
        break;
      case "beforeUnloadHandler":
        this.hasBeforeUnloadHandler = true;
        break;
      case "marker":
        this.#findMarker(report.marker).resolve();
        break;
    }
  }

  /** Sends the answer to a report as a DOM event, which both worlds receive. */
  async #answer(frame: WebFrameMain, { id }: { id: string }, compute: () => Promise<unknown>): Promise<void> {
    this.dispatch(frame, this.#page.worlds.settings.answer, { id, answer: await compute() });
  }

  /** Dispatches one of the stand-in's own events on the frame's document. */
  dispatch(frame: WebFrameMain, name: string, detail: unknown): void {
    const executionContextId = this.#page.frames.contextOf(frame, "page");
    if (executionContextId === undefined) return;
    this.#page.devtools.sendAndForget("Runtime.callFunctionOn", {
      executionContextId,
      // In a microtask, because the page dispatches no events while it waits in `window.open`.
      functionDeclaration: `function (name, detail) {
        Promise.resolve().then(() => document.dispatchEvent(new CustomEvent(name, { detail })));
      }`,
      arguments: [{ value: name }, { value: detail }],
    });
  }

  /** Resolves when the "marker" report arrives. `prompt()` messages can overtake a page's other events. */
  async untilMarker(marker: string): Promise<void> {
    await this.#findMarker(marker).promise;
    this.#markers.delete(marker);
  }

  #findMarker(marker: string): PromiseWithResolvers<void> {
    const awaited = this.#markers.get(marker) ?? Promise.withResolvers<void>();
    this.#markers.set(marker, awaited);
    return awaited;
  }

  /** Forgets what the main frame's document and its subframes have reported. */
  reset(): void {
    this.hasBeforeUnloadHandler = false;
    for (const frameId of [...this.#playing.keys()]) this.forget(frameId);
  }

  /** Clears a frame's media state. Called when its document is gone. */
  forget(frameId: string): void {
    if (this.#playing.has(frameId)) this.#play(frameId, SILENCE);
  }

  /** Emits one event for each player that has started or stopped. */
  #play(frameId: string, playback: Playback): void {
    const { contents } = this.#page;
    const wasAudible = this.isAudible;
    const started = playback.players - (this.#playing.get(frameId) ?? SILENCE).players;
    this.#playing.set(frameId, playback);
    if (playback === SILENCE) this.#playing.delete(frameId);
    for (let count = Math.abs(started); count > 0; count -= 1) {
      emitSafely(contents, started > 0 ? "media-started-playing" : "media-paused");
    }
    if (this.isAudible !== wasAudible) {
      emitSafely(contents, "audio-state-changed", createEvent({ audible: this.isAudible }));
    }
  }
}
