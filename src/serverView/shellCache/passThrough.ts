import { Readable } from "node:stream";
import { type IncomingMessage, net, type Session } from "electron";

const STATUSES_WITHOUT_BODY = [204, 205, 304];

export function acceptsHtml({ headers }: Request): boolean {
  return (headers.get("accept") ?? "").includes("text/html");
}

/** Sends a request that the https handler received on to the network, with the workspace's own cookies. */
export function passThrough(session: Session, request: Request): Promise<Response> {
  if (acceptsHtml(request)) return passNavigationThrough(session, request);
  return session.fetch(request, { bypassCustomProtocolHandlers: true });
}

/**
 * Hands a redirect back to the page. `session.fetch` would follow it unseen, and the target's document would
 * then run under the first URL's origin, with its storage and bridge, and past the navigation guard.
 */
async function passNavigationThrough(session: Session, request: Request): Promise<Response> {
  const body = request.body ? Buffer.from(await request.arrayBuffer()) : undefined;
  const outgoing = net.request({
    session,
    url: request.url,
    method: request.method,
    headers: Object.fromEntries(request.headers),
    credentials: "include",
    redirect: "manual",
    bypassCustomProtocolHandlers: true,
  });
  const redirect = Promise.withResolvers<Response>();
  const incoming = Promise.withResolvers<IncomingMessage>();
  outgoing.on("error", incoming.reject);
  outgoing.on("response", incoming.resolve);
  outgoing.on("redirect", (status, _method, location) => {
    redirect.resolve(new Response(null, { status, headers: { location } }));
    outgoing.abort();
  });
  outgoing.end(body);
  return Promise.race([redirect.promise, incoming.promise.then(toResponse)]);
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
