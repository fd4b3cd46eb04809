/*
 * Accepts WebSocket handshakes on a server whose requests are otherwise plain HTTP. Each upgrade
 * is wrapped in an ordinary request and response and given to the caller's receive function, which
 * runs the handshake. The endpoint is then found and may refuse; a refusal goes out as an HTTP
 * response, and a success hands the raw socket to the WebSocket library.
 */
import { type IncomingMessage, ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import { type Authority, recordRefusal } from "./authority/authority.ts";
import { createFailure, Refusal } from "./authority/refusal.ts";
import { parseServedHost, type ServedHost } from "./environments.ts";
import { type ReceivedRequest, toReceivedRequest, toRequest } from "./httpMessages.ts";
import type { Route } from "./routes.ts";

type ServeSocket = (socket: WebSocket) => void;

export interface SocketEndpoint {
  /** The subprotocol that the client must ask for. */
  readonly protocol: string;
  /** Checks the handshake, and returns the function that serves the open socket. */
  accept(
    request: Request,
    host: ServedHost,
    parameters: Route<unknown>["parameters"],
  ): ServeSocket | Promise<ServeSocket>;
}

type FindSocketEndpoint = (request: Request) => Route<SocketEndpoint> | undefined;

async function acceptHandshake(request: Request, findEndpoint: FindSocketEndpoint): Promise<ServeSocket> {
  const host = parseServedHost(new URL(request.url).hostname);
  const route = findEndpoint(request);
  // A host without a workspace label is refused like an unknown path.
  if (host?.label === undefined || !route)
    throw new Refusal(404, "NOT_FOUND", "There is no WebSocket at this address");
  const { endpoint, parameters } = route;
  // The header is compared as a whole, so a client must offer exactly this one subprotocol; a list
  // that includes it is refused.
  if (request.headers.get("sec-websocket-protocol") !== endpoint.protocol)
    throw new Refusal(400, "SUBPROTOCOL_INVALID", `The subprotocol must be ${endpoint.protocol}`);
  return endpoint.accept(request, host, parameters);
}

/**
 * Returns a listener for a server's 'upgrade' event. `receive` gets each handshake like any other request, so
 * that it is listed and meets the injected faults.
 */
export function createUpgradeListener(
  authority: Authority,
  findEndpoint: FindSocketEndpoint,
  receive: (
    received: ReceivedRequest,
    response: ServerResponse,
    act: () => Promise<Response | undefined>,
  ) => Promise<void>,
) {
  // This server listens on no port and only completes the handshakes passed to it.
  const server = new WebSocketServer({ noServer: true });

  return (message: IncomingMessage, socket: Socket, head: Buffer): void => {
    // Node emits a socket failure as an error event, and without a listener it would end the
    // process.
    socket.on("error", () => socket.destroy());
    const received = toReceivedRequest("https", message);
    const response = new ServerResponse(message);
    // Node supplies no response object for an upgrade, so one is attached to the raw socket to let
    // a refusal be written as normal HTTP.
    response.assignSocket(socket);
    // This closes the connection after a refusal. An accepted handshake detaches the response
    // first and does not finish it.
    response.once("finish", () => socket.end());
    void receive(received, response, async () => {
      try {
        const serve = await acceptHandshake(toRequest(received), findEndpoint);
        // The response must let go of the socket before the library writes its own 101 answer to
        // it and takes it over.
        response.detachSocket(socket);
        server.handleUpgrade(message, socket, head, serve);
        // Undefined tells the receiver that no HTTP response remains to be sent.
        return undefined;
      } catch (error) {
        // Errors from finding or accepting the endpoint arrive here while the response is still
        // attached, so they are recorded and answered over HTTP.
        return createFailure(recordRefusal(authority, received.url, error));
      }
    });
  };
}
