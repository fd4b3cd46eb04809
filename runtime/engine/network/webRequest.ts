/*
 * Holds a session's `webRequest` listeners and lets the network code consult them. Registration
 * compiles the URL patterns once and stores a single hook per event. The request code then calls
 * `ask`, which waits for the listener's callback, or `watches`, which only tests the filter and
 * does not call the listener. An empty response means that the request goes on unchanged.
 */
import type { WebRequestFilter } from "electron";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import type { WebContents } from "../pages/webContents.ts";
import type { WebFrameMain } from "../pages/webFrameMain.ts";

export type ResourceType =
  | "mainFrame"
  | "subFrame"
  | "stylesheet"
  | "script"
  | "image"
  | "font"
  | "object"
  | "xhr"
  | "ping"
  | "cspReport"
  | "media"
  | "webSocket"
  | "other";

/** The details passed to a listener. Main-process requests have no `webContents` or `frame`. */
export interface RequestDetails {
  readonly id: number;
  readonly url: string;
  readonly method: string;
  readonly resourceType: ResourceType;
  readonly referrer: string;
  readonly timestamp: number;
  readonly uploadData?: { bytes: Buffer }[];
  readonly webContentsId?: number;
  readonly webContents?: WebContents;
  readonly frame?: WebFrameMain | null;
}

/**
 * `cancel` is honoured after all three events. `redirectURL` counts only after `onBeforeRequest`,
 * `requestHeaders` after `onBeforeSendHeaders` and `responseHeaders` after `onHeadersReceived`.
 */
export interface HookResponse {
  readonly cancel?: boolean;
  readonly redirectURL?: string;
  readonly requestHeaders?: Record<string, string | string[]>;
  readonly responseHeaders?: Record<string, string | string[]>;
  readonly statusLine?: string;
}

type HookName = "onBeforeRequest" | "onBeforeSendHeaders" | "onHeadersReceived";
/**
 * With `never` as the parameter type, listeners for differently typed details are all assignable.
 */
type Listener = (details: never, callback: (response: HookResponse) => void) => void;

interface Hook {
  readonly listener: Listener;
  matches(details: Pick<RequestDetails, "url" | "resourceType">): boolean;
}

const NOT_BUILT = [
  "onBeforeRedirect",
  "onCompleted",
  "onErrorOccurred",
  "onResponseStarted",
  "onSendHeaders",
] as const;

/** Implements `session.webRequest`. Each event has one listener, and a new one replaces the old. */
export class WebRequest extends emitterWith(unbuilt("webRequest", NOT_BUILT)) {
  readonly #hooks = new Map<HookName, Hook>();

  onBeforeRequest(...given: [WebRequestFilter | Listener | null, (Listener | null)?]): void {
    this.#register("onBeforeRequest", given);
  }

  onBeforeSendHeaders(...given: [WebRequestFilter | Listener | null, (Listener | null)?]): void {
    this.#register("onBeforeSendHeaders", given);
  }

  onHeadersReceived(...given: [WebRequestFilter | Listener | null, (Listener | null)?]): void {
    this.#register("onHeadersReceived", given);
  }

  /** Internal: true if the event has a listener whose filter matches the request. */
  watches(name: HookName, details: Pick<RequestDetails, "url" | "resourceType">): boolean {
    return this.#hooks.get(name)?.matches(details) ?? false;
  }

  /** Internal: calls the matching listener and waits for its response. Resolves to `{}` if there is none. */
  async ask<Details extends RequestDetails>(name: HookName, details: Details): Promise<HookResponse> {
    const hook = this.#hooks.get(name);
    if (!hook?.matches(details)) return {};
    // The request stays pending until the listener calls back. Only the first call counts, and a
    // listener that throws before it rejects the promise.
    return new Promise((resolve) => hook.listener(details as never, (response) => resolve(response ?? {})));
  }

  #register(
    name: HookName,
    [first, second]: readonly (WebRequestFilter | Listener | null | undefined)[],
  ): void {
    // The filter is optional, so a lone function is the listener. `typeof null` is "object", hence
    // the extra test: a lone null must land in the listener's place, where it removes the hook.
    const [filter, listener] =
      typeof first === "object" && first !== null ? [first, second] : [undefined, first];
    if (typeof listener !== "function") {
      this.#hooks.delete(name);
      return;
    }
    // Compiling comes before the `set` below, so an invalid pattern throws to the caller and
    // leaves the earlier hook in place.
    const included = (filter?.urls ?? ["<all_urls>"]).map(compilePattern);
    const excluded = (filter?.excludeUrls ?? []).map(compilePattern);
    this.#hooks.set(name, {
      listener,
      // An exclusion beats an inclusion, and a filter without `types` accepts every resource type.
      matches: ({ url, resourceType }) =>
        included.some((pattern) => pattern.test(url)) &&
        !excluded.some((pattern) => pattern.test(url)) &&
        (filter?.types?.includes(resourceType as never) ?? true),
    });
  }
}

/** Compiles "<all_urls>" or "scheme://host/path", with "*" in any part. "*.host" also matches "host". */
function compilePattern(pattern: string): RegExp {
  // Custom schemes are not covered here and need a pattern that names them.
  if (pattern === "<all_urls>") return /^(https?|wss?|file|data|blob):/;
  const [, scheme, host, path] = /^(\*|[a-z][a-z0-9+.-]*):\/\/([^/]*)(\/.*)?$/i.exec(pattern) ?? [];
  if (scheme === undefined || host === undefined) throw new TypeError(`Invalid url pattern ${pattern}`);
  const schemes = scheme === "*" ? "(https?|wss?)" : escapePattern(scheme);
  const hosts = host.startsWith("*.") ? `([^/]*\\.)?${escapePattern(host.slice(2))}` : escapePattern(host);
  // A pattern without a port accepts any port, while "host:8080" accepts only that one.
  const port = /:[\d*]+$/.test(host) ? "" : "(:\\d+)?";
  return new RegExp(`^${schemes}://${hosts}${port}${escapePattern(path ?? "/*")}$`, "i");
}

function escapePattern(text: string): string {
  // The order matters: the star is left out of the first step and expanded last, or the dot of
  // ".*" would be escaped too.
  return text.replaceAll(/[.+?^${}()|[\]\\]/g, "\\$&").replaceAll("*", ".*");
}
