/*
 * Opens a `ws` client whose handshake goes through a session. The constructor lets the session
 * route the address and connects there, while `ws` hands the prepared request to `sendOpening`
 * instead of sending it. That function asks `onBeforeRequest`, adds cookies if wanted and only
 * then sends the request, so the handshake leaves after the constructor has returned.
 */
import type { ClientRequest } from "node:http";
import { connect as connectPlain } from "node:net";
import { connect as connectSecure } from "node:tls";
import type { WebSocketOptions } from "electron";
import { WebSocket as Socket } from "ws";
import { type Session, session } from "../session/session.ts";
import { nextRequestId } from "./sessionFetch.ts";

type Given = string | string[] | WebSocketOptions | undefined;

/** Implements `net.WebSocket`. Uses the host mapping, and sends cookies only with `useSessionCookies`. */
export class WebSocket extends Socket {
  constructor(url: string, given?: Given) {
    const options = typeof given === "object" && !Array.isArray(given) ? given : { protocols: given };
    const own = (options.session as unknown as Session) ?? session.fromPartition(options.partition ?? "");
    const address = new URL(url);
    const { hostname, port, servername, ca } = own.connections.route(address);
    const isSecure = address.protocol === "wss:";
    // Without a port from the route, `Number(port)` is 0 or NaN and the scheme decides: 443 for
    // wss, 80 for ws.
    const place = { host: hostname!, port: Number(port) || (isSecure ? 443 : 80) };
    // `ws` still gets the original address, so the Host header names it and not the routed place.
    // In the default origin only "ws" is replaced, so wss becomes https.
    super(address, options.protocols ?? [], {
      headers: options.headers,
      origin: options.origin ?? address.origin.replace("ws", "http"),
      createConnection: () => (isSecure ? connectSecure({ ...place, servername, ca }) : connectPlain(place)),
      finishRequest: (request) =>
        void sendOpening(own, request, address, options.useSessionCookies ?? false).catch((error) =>
          request.destroy(error),
        ),
    });
    // Electron's WebSocket is an `EventTarget`, which ignores an error that nobody listens to.
    this.on("error", () => {});
  }
}

async function sendOpening(
  own: Session,
  request: ClientRequest,
  url: URL,
  withCookies: boolean,
): Promise<void> {
  const { cancel } = await own.webRequest.ask("onBeforeRequest", {
    id: nextRequestId(),
    url: url.href,
    method: "GET",
    resourceType: "webSocket",
    referrer: "",
    timestamp: Date.now(),
  });
  // The rejection destroys the request in the constructor's `catch`, which the socket reports as
  // 'error' and 'close'.
  if (cancel) throw new Error("net::ERR_BLOCKED_BY_CLIENT");
  const cookie = withCookies ? await own.cookies.headerFor(new URL(url.href.replace(/^ws/, "http"))) : "";
  // Replaces a cookie header given in `options.headers`.
  if (cookie) request.setHeader("cookie", cookie);
  request.end();
}
