import type { SyncRequest } from "../inPage/worldSettings.ts";
import { describeSoundDevices, recordOpenedMicrophone } from "../media/audioDevices.ts";
import { nextRequestId } from "../network/sessionFetch.ts";
import type { Page } from "../pages/chromiumPage.ts";
import type { WebFrameMain } from "../pages/webFrameMain.ts";

/**
 * Handles a page's synchronous requests to the main process. The page sends them with `prompt()`, which
 * blocks it and is not subject to CSP. The `settings.ask` prefix distinguishes them from real dialogs.
 */
export class SyncRequestHandler {
  readonly #page: Page;

  constructor(page: Page) {
    this.#page = page;
  }

  /** Returns the response as JSON, or undefined if `message` belongs to a real dialog. */
  async answer(frame: WebFrameMain, message: string): Promise<string | undefined> {
    const { ask } = this.#page.worlds.settings;
    if (!message.startsWith(ask)) return undefined;
    const request = JSON.parse(message.slice(ask.length)) as SyncRequest;
    try {
      return JSON.stringify(await this.#decide(frame, request));
    } catch (error) {
      // Always respond, because the page is blocked until then.
      console.error("Failed to handle a page's synchronous request:", error);
      return "null";
    }
  }

  #decide(frame: WebFrameMain, request: SyncRequest): unknown {
    switch (request.type) {
      case "open":
        return this.#page.popups.decide(request);
      case "blobNavigation":
        return this.#page.navigation.allowsBlob(request.url);
      case "frameNavigation":
        return this.#page.reports
          .untilMarker(request.marker)
          .then(() => this.#page.navigation.allowsFromFrame());
      case "socket":
        return this.#allowSocket(frame, request.url);
      case "soundDevices":
        return describeSoundDevices();
      case "microphoneOpened":
        recordOpenedMicrophone(request.deviceId);
        return null;
      case "message":
        return this.#page.channels.answerSync(frame, request.channel, request.parameters);
      case "zoom":
        return this.#page.appearance.zoomFactor;
      case "check":
        return this.#page.permissions.check(frame, request.permission, request.details);
    }
  }

  async #allowSocket(frame: WebFrameMain, url: string): Promise<boolean> {
    const { contents, session } = this.#page;
    const { cancel } = await session.webRequest.ask("onBeforeRequest", {
      id: nextRequestId(),
      url,
      method: "GET",
      resourceType: "webSocket",
      referrer: frame.url,
      timestamp: Date.now(),
      webContentsId: contents.id,
      webContents: contents,
      frame,
    });
    return !cancel;
  }
}
