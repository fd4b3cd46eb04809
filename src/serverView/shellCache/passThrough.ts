import { Readable, type Writable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import { type IncomingMessage, net, type Session } from "electron";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import {
  getZorbelWorkspaceOriginIdentity,
  isZorbelAuthAuthorityHostname,
} from "../../servers/serviceHosts.shared.ts";

const STATUSES_WITHOUT_BODY = [204, 205, 304];

export interface HandledRequest extends Request {
  /** "null" for an opaque origin. Electron leaves it out if no page made the request, as for a reload. */
  readonly initiatorOrigin?: string;
}

/**
 * Sends a request that the https handler received on to the network. Electron calls the handler before Chromium
 * checks CORS and `SameSite`, so a frame of another site can read the response. Its requests to further sites
 * are therefore sent without cookies. Those to a workspace fail, as they do while the network is down.
 */
export async function passThrough(session: Session, request: HandledRequest): Promise<Response> {
  const { origin } = new URL(request.url);
  const isTrusted = mayUseCookies(request.initiatorOrigin, origin);
  if (!isTrusted && getZorbelWorkspaceOriginIdentity(origin)) return Response.error();

  const outgoing = net.request({
    session,
    url: request.url,
    method: request.method,
    headers: Object.fromEntries(request.headers),
    credentials: isTrusted ? "include" : "omit",
    redirect: "manual",
    bypassCustomProtocolHandlers: true,
  });
  const redirect = Promise.withResolvers<Response>();
  const incoming = Promise.withResolvers<IncomingMessage>();
  outgoing.on("error", incoming.reject);
  outgoing.on("response", incoming.resolve);
  // The page follows the redirect itself, so that the target is checked too and a document gets its own origin.
  outgoing.on("redirect", (status, _method, location) => {
    redirect.resolve(new Response(null, { status, headers: { location } }));
    outgoing.abort();
  });
  if (request.body) {
    // Otherwise Electron would keep an upload in memory until its end.
    outgoing.chunkedEncoding = true;
    const upload = Readable.fromWeb(request.body as ReadableStream);
    upload.on("error", (error) => {
      incoming.reject(error);
      outgoing.abort();
    });
    // Electron's `ClientRequest` is a `Writable`, although its type does not say so.
    upload.pipe(outgoing as unknown as Writable);
  } else outgoing.end();
  return Promise.race([redirect.promise, incoming.promise.then(toResponse)]);
}

/** True for the user's own loads, requests within one origin, and the service's workspace and sign-in pages. */
function mayUseCookies(initiatorOrigin: string | undefined, origin: string): boolean {
  if (initiatorOrigin === undefined || initiatorOrigin === origin) return true;
  const initiator = tryParseUrl(initiatorOrigin);
  if (initiator?.protocol !== "https:") return false;
  return (
    getZorbelWorkspaceOriginIdentity(initiator.origin) !== undefined ||
    isZorbelAuthAuthorityHostname(initiator.hostname)
  );
}

function toResponse(incoming: IncomingMessage): Response {
  const { statusCode: status } = incoming;
  const headers = new Headers();
  for (const [name, values] of Object.entries(incoming.headers)) {
    for (const value of [values].flat()) headers.append(name, value);
  }
  if (STATUSES_WITHOUT_BODY.includes(status)) return new Response(null, { status, headers });
  // Electron's `IncomingMessage` is a `Readable`, although its type does not say so.
  const body = Readable.toWeb(incoming as unknown as Readable) as ReadableStream<Uint8Array>;
  return new Response(body, { status, headers });
}
