/*
 * Turns the JSON messages of a page's scripts into events on its contents and calls to its host,
 * navigation, context menu and permissions. `receive` dispatches by type. Media reports end in
 * `#play`, as do `forget` and `reset`, so a frame that vanishes stops playing by the same path as
 * one that reports it.
 */
import { createEvent, emitSafely } from "../shell/shellEvents.ts";
import type { Page } from "./chromiumPage.ts";
import type { Report } from "./inPage/worldSettings.ts";
import { WebFrameMain } from "./webFrameMain.ts";

/** Handles the reports from inPage/reportSender.ts: title, close, full screen, media and permissions. */
export class Reports {
  readonly #page: Page;
  /** Maps the id of each frame that is playing media to whether it is audible. */
  readonly #playing = new Map<string, boolean>();
  title = "";

  constructor(page: Page) {
    this.#page = page;
  }

  get isAudible(): boolean {
    return [...this.#playing.values()].includes(true);
  }

  receive(frame: WebFrameMain, message: string): void {
    const report = JSON.parse(message) as Report;
    const { contents, host } = this.#page;
    switch (report.type) {
      case "title":
        // Stored before the event, so that a listener reading `title` gets the new one.
        this.title = report.title;
        emitSafely(contents, "page-title-updated", createEvent(), report.title, true);
        break;
      case "close":
        host.closeRequestedByPage();
        break;
      case "contextMenu":
        void this.#page.contextMenu.request(frame, report);
        break;
      case "externalNavigation":
        this.#page.navigation.leaveFor(WebFrameMain.documentOf(frame)!.frameId, report.url);
        break;
      case "fullScreen":
        emitSafely(contents, report.entered ? "enter-html-full-screen" : "leave-html-full-screen");
        break;
      case "permission":
        void this.#page.permissions.answer(frame, report);
        break;
      case "playing":
        this.#play(WebFrameMain.documentOf(frame)!.frameId, report.playing, report.audible);
        break;
    }
  }

  /** Clears the media state of all frames. */
  reset(): void {
    // The keys are copied because `forget` deletes entries during the loop.
    for (const frameId of [...this.#playing.keys()]) this.forget(frameId);
  }

  /** Clears a frame's media state. Called when its document is gone. */
  forget(frameId: string): void {
    if (this.#playing.has(frameId)) this.#play(frameId, false, false);
  }

  #play(frameId: string, playing: boolean, audible: boolean): void {
    const { contents } = this.#page;
    // Both states are taken before the map changes, since events are due only when the page as a
    // whole changes. With an audible frame A and a silent frame B, stopping A emits only
    // "audio-state-changed"; stopping B then empties the map and emits "media-paused".
    const [wasPlaying, wasAudible] = [this.#playing.size > 0, this.isAudible];
    if (playing) this.#playing.set(frameId, audible);
    else this.#playing.delete(frameId);
    const isPlaying = this.#playing.size > 0;
    if (isPlaying !== wasPlaying) emitSafely(contents, isPlaying ? "media-started-playing" : "media-paused");
    if (this.isAudible !== wasAudible) {
      emitSafely(contents, "audio-state-changed", createEvent({ audible: this.isAudible }));
    }
  }
}
