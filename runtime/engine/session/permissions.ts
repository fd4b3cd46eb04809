/*
 * Connects a page's permission questions to the handlers stored on its session. `check` answers
 * synchronously and `request` through a promise, and both build Electron's details object from the
 * asking frame. Handlers are looked up at the time of the call, so replacing one on the session
 * affects pages that are already open.
 */
import type { Session as ElectronSession } from "electron";
import type { PermissionDetails, PermissionName } from "../inPage/worldSettings.ts";
import type { Page } from "../pages/chromiumPage.ts";
import type { WebFrameMain } from "../pages/webFrameMain.ts";

/**
 * Derived from Electron's own signatures, which include `null` for removing a handler.
 */
export type PermissionRequestHandler = Parameters<ElectronSession["setPermissionRequestHandler"]>[0];
export type PermissionCheckHandler = Parameters<ElectronSession["setPermissionCheckHandler"]>[0];
export type DisplayMediaRequestHandler = Parameters<ElectronSession["setDisplayMediaRequestHandler"]>[0];

/** A session's permission handlers. Without a handler everything is granted, as in Electron. */
export interface PermissionHandlers {
  request: PermissionRequestHandler;
  check: PermissionCheckHandler;
  displayMedia: DisplayMediaRequestHandler;
}

/** Passes a page's permission checks and requests to its session's handlers. */
export class Permissions {
  readonly #page: Page;

  constructor(page: Page) {
    this.#page = page;
  }

  /** Calls the synchronous check handler, for example for `navigator.permissions.query`. */
  check(frame: WebFrameMain, permission: PermissionName, { mediaTypes = [] }: PermissionDetails): boolean {
    const handler = this.#page.session.permissions.check;
    if (!handler) return true;
    const origin = `${frame.origin}/`;
    // `embeddingOrigin` is set only for subframes. `mediaType` is a single value, so ["audio"]
    // gives "audio", while an empty list or audio with video gives "unknown".
    const details = {
      requestingUrl: frame.url,
      isMainFrame: frame.parent === null,
      embeddingOrigin: frame.parent ? `${frame.top!.origin}/` : undefined,
      ...(permission === "media" && {
        securityOrigin: origin,
        mediaType: mediaTypes.length === 1 ? mediaTypes[0] : ("unknown" as const),
      }),
    };
    // Only a strict `true` grants; a handler that returns nothing or another truthy value refuses.
    return handler(this.#page.contents as never, permission, origin, details) === true;
  }

  /** Calls the request handler, which may respond asynchronously. */
  request(frame: WebFrameMain, permission: PermissionName, given: PermissionDetails): Promise<boolean> {
    const handler = this.#page.session.permissions.request;
    if (!handler) return Promise.resolve(true);
    const hasSecurityOrigin = permission === "media" || permission === "display-capture";
    const details = {
      requestingUrl: frame.url,
      isMainFrame: frame.parent === null,
      ...given,
      ...(hasSecurityOrigin && { securityOrigin: `${frame.origin}/` }),
    };
    // Stays pending until the handler answers, and only its first answer counts. A handler that
    // throws before answering rejects the promise.
    return new Promise((resolve) => {
      handler(this.#page.contents as never, permission, (granted) => resolve(granted === true), details);
    });
  }
}
