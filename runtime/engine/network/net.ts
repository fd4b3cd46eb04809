/*
 * Builds `net` from the members that work and placeholders for those that don't. `fetch` reads the
 * default session at call time, while `request` leaves the choice of session to its options.
 */
import type { ClientRequestConstructorOptions } from "electron";
import { unbuilt } from "../../shell/unbuilt.ts";
import { session } from "../session/session.ts";
import { ClientRequest } from "./clientRequest.ts";
import { isOnline } from "./netState.ts";
import type { FetchInit } from "./sessionFetch.ts";
import { WebSocket } from "./webSocket.ts";

const built = {
  request: (options: ClientRequestConstructorOptions | string) => new ClientRequest(options),
  fetch(input: string | Request, init?: FetchInit): Promise<Response> {
    return session.defaultSession.fetch(input, init);
  },
  WebSocket,
  isOnline,
  get online(): boolean {
    return isOnline();
  },
};

const notBuilt = unbuilt("net", ["resolveHost"]);

/**
 * Descriptors are copied so that `online` stays a getter and follows later changes of the network
 * state.
 */
export const net: typeof built & typeof notBuilt = Object.defineProperties(notBuilt, {
  ...Object.getOwnPropertyDescriptors(built),
}) as never;
