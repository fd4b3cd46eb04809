/*
 * Lets a test drive a running service through its endpoints and its WebSockets. `call` passes a
 * request straight to the service's handler, while `openSocket` makes a real TLS connection; the
 * remaining helpers put together the paths, headers and bodies for `call`. The service is stopped
 * by a hook of the test runner, so a test does not stop it itself.
 */
import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { after } from "node:test";
import { connect } from "node:tls";
import { WebSocket } from "ws";
import { PALVIX_CLIENT_ID } from "../src/palvixProtocol/clientRegistration.shared.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { REFRESH_COOKIE } from "./authority/browserSessions.ts";
import { createSecret } from "./authority/secrets.ts";
import type { Member } from "./notifier/member.ts";
import type { SignedInAccount } from "./scriptedSignIn.ts";
import { startService } from "./service.ts";
import { API_PATHS } from "./sites.ts";

export const ROOT = DEVELOPMENT_ROOT;
export const ORIGIN = `https://${ROOT}`;

type Fields = Record<string, string>;

export const authorize = ({ accessToken, userHash }: SignedInAccount): Fields => ({
  authorization: `Bearer ${accessToken}`,
  "x-user": userHash,
});

/** Starts a service for the service's own tests, and returns functions that call its endpoints. */
export async function startTestClient(options?: Parameters<typeof startService>[0]) {
  const service = await startService(options);
  after(() => service.stop());

  /**
   * Sends a POST if there is a body, or `null` for a POST without one. `outcome` is the status, followed by the
   * error key if there is one.
   */
  async function call<Data = Fields>(url: string, body?: object | null, headers: Fields = {}) {
    // A bare path is resolved against the authority's origin, whereas a full URL keeps its own
    // host, which is how a test reaches a workspace.
    const response = await service.handle(
      new Request(new URL(url, ORIGIN), {
        method: body === undefined ? "GET" : "POST",
        headers: { ...(body && { "content-type": "application/json" }), ...headers },
        body: body && JSON.stringify(body),
      }),
    );
    // The answer must be JSON, or the call rejects. No Accept header is added, so a refusal does
    // not come back as an HTML page.
    const answer = (await response.json()) as { data?: Data; errors?: { key: string }[] };
    // A 404 with the key NOT_FOUND gives "404 NOT_FOUND". Without errors, `join` turns the
    // undefined key into an empty string and `trim` removes the space, which leaves "200". An
    // answer that has no `data` field is returned whole.
    return {
      outcome: [response.status, answer.errors?.[0]?.key].join(" ").trim(),
      data: answer.data ?? (answer as Data),
      cookies: response.headers.getSetCookie(),
    };
  }

  /** Opens a WebSocket. `receive` resolves to the next message, or to the refused status or close reason. */
  function openSocket(url: string, protocol: string, headers: Fields = {}) {
    const [host, port] = service.network.hosts["*.palvix.test"]!.split(":");
    // The connection goes to the service's own address, so the host in the URL is never looked up.
    // It is sent as the server name instead, and the certificate is checked against it.
    const address = { host, port: Number(port), servername: new URL(url).host };
    const socket = new WebSocket(url, protocol, {
      headers,
      createConnection: () => connect({ ...address, ca: service.network.certificate }),
    });
    const received = new EventEmitter();
    // The iterator queues events from this point on, so whatever arrives before a call of
    // `receive` is kept, in order.
    const events = EventEmitter.on(received, "event");
    socket.on("message", (data) => received.emit("event", JSON.parse(data.toString())));
    socket.on("close", (code, reason) => received.emit("event", `${code} ${reason}`.trim()));
    // With a listener for this event, ws leaves it to the listener to end the request.
    socket.on("unexpected-response", (request, { statusCode }) => {
      received.emit("event", statusCode);
      request.destroy();
    });
    // An `error` event without a listener would be thrown.
    socket.on("error", () => {});
    return {
      socket,
      send: (message: object) => socket.send(JSON.stringify(message)),
      // Each item is the array of arguments of one `emit`, hence the index.
      receive: async () => (await events.next()).value?.[0],
    };
  }

  /** Hands the account off to a workspace, and returns the Cookie header of the new browser session. */
  async function openBrowserSession(account: SignedInAccount, { workspace }: Member): Promise<Fields> {
    const origin = `https://${workspace.label}.${ROOT}`;
    const target = {
      target_origin: origin,
      target_user_hash: account.userHash,
      target_workspace_id: workspace.workspaceId,
    };
    const { data } = await call(origin + API_PATHS.workspaceMint, target, authorize(account));
    const exchange = { code: data.code, exchange_nonce: randomUUID().replaceAll("-", "") };
    // Sends no account headers: the code from the first call is what links this request to the
    // account.
    const { cookies } = await call(origin + API_PATHS.handoffExchange, exchange);
    // Keeps the name and value alone, because the attributes of a Set-Cookie header do not belong
    // in a Cookie header: "a=1; Path=/; Secure" becomes "a=1".
    return { cookie: cookies.find((cookie) => cookie.startsWith(REFRESH_COOKIE))!.split(";")[0]! };
  }

  return {
    service,
    call,
    openBrowserSession,
    openSocket,
    // The caller's headers come last, so a test can replace the user hash that belongs to the
    // token.
    refresh: ({ refreshToken: refresh_token, userHash }: SignedInAccount, headers?: Fields) =>
      call(
        API_PATHS.refresh,
        { client_id: PALVIX_CLIENT_ID, grant_type: "refresh_token", refresh_token },
        { "x-user": userHash, ...headers },
      ),
    bootstrap: (account: SignedInAccount, headers?: Fields) =>
      call(`${API_PATHS.bootstrap}?client_id=${PALVIX_CLIENT_ID}`, undefined, {
        ...authorize(account),
        ...headers,
      }),
    // The default is evaluated for each call. A test that wants to repeat a request has to pass
    // the id itself.
    logOut: (
      { refreshToken: refresh_token, userHash: user_hash }: SignedInAccount,
      request_id = createSecret(),
    ) => call(API_PATHS.logout, { request_id, refresh_token, user_hash }),
  };
}
