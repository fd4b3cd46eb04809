import { randomUUID } from "node:crypto";
import type { OnBeforeSendHeadersListenerDetails, OnHeadersReceivedListenerDetails, Session } from "electron";
import type { Undo } from "../../../lang/undo.shared.ts";
import { WORKSPACE_HANDOFF_EXCHANGE_PATH } from "./handoffPaths.ts";

/** Marks the main process's own exchange requests. It is removed before the request is sent. */
export const MAIN_HANDOFF_MARKER_HEADER = "x-zorbel-desktop-handoff";

const WORKSPACE_HANDOFF_EXCHANGE_URL_PATTERNS = ["https", "http"].map(
  (scheme) => `${scheme}://*${WORKSPACE_HANDOFF_EXCHANGE_PATH}`,
);

interface SetCookieRegistration {
  readonly marker: string;
  readonly unregister: Undo;
}

/** Returns the values of the header `name`, however it is spelled, and all the other headers. */
function extractHeader<Value>(headers: Readonly<Record<string, Value>>, name: string) {
  const entries = Object.entries(headers);
  return {
    values: entries.filter(([key]) => key.toLowerCase() === name).map(([, value]) => value),
    others: Object.fromEntries(entries.filter(([key]) => key.toLowerCase() !== name)),
  };
}

/**
 * Diverts the `Set-Cookie` headers of exchange responses, so that they never reach the cookie store. It holds
 * the session's only `onBeforeSendHeaders` and `onHeadersReceived` listeners for the life of the session.
 */
class SetCookieCollector {
  readonly #waitingByMarker = new Map<string, { readonly url: string; readonly captured: string[] }>();
  /** The marker of each request that awaits its response, by request id. */
  readonly #markersByRequest = new Map<number, string>();

  constructor({ webRequest }: Session) {
    const filter = { urls: WORKSPACE_HANDOFF_EXCHANGE_URL_PATTERNS };
    webRequest.onBeforeSendHeaders(filter, (request, answer) => answer(this.#takeMarker(request)));
    webRequest.onHeadersReceived(filter, (response, answer) => answer(this.#takeCookies(response)));
  }

  register(url: string, captured: string[]): SetCookieRegistration {
    const marker = randomUUID();
    this.#waitingByMarker.set(marker, { url, captured });
    const unregister = () => {
      this.#waitingByMarker.delete(marker);
      if (this.#waitingByMarker.size === 0) this.#markersByRequest.clear();
    };
    return { marker, unregister };
  }

  #takeMarker({ id, webContentsId, requestHeaders }: OnBeforeSendHeadersListenerDetails) {
    const { values, others } = extractHeader(requestHeaders, MAIN_HANDOFF_MARKER_HEADER);
    const marker = values.find((value) => this.#waitingByMarker.has(value));
    if (marker && webContentsId === undefined) this.#markersByRequest.set(id, marker);
    return values.length > 0 ? { requestHeaders: others } : {};
  }

  #takeCookies({ id, url, responseHeaders }: OnHeadersReceivedListenerDetails) {
    const waiting = this.#waitingByMarker.get(this.#markersByRequest.get(id) ?? "");
    this.#markersByRequest.delete(id);
    if (waiting?.url !== url || !responseHeaders) return {};
    const { values, others } = extractHeader(responseHeaders, "set-cookie");
    waiting.captured.push(...values.flat());
    return { responseHeaders: others };
  }
}

const responseHeaderCollectorsBySession = new WeakMap<Session, SetCookieCollector>();

/** Appends to `captured` the `Set-Cookie` values of responses to requests for `url` that carry the marker. */
export function registerSetCookieCollector(
  session: Session,
  url: string,
  captured: string[],
): SetCookieRegistration {
  const collector = responseHeaderCollectorsBySession.get(session) ?? new SetCookieCollector(session);
  responseHeaderCollectorsBySession.set(session, collector);
  return collector.register(url, captured);
}
