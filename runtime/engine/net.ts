/*
 * Joins the working members of `net` with placeholders for the rest. Requests without a session of
 * their own go through the default session, which is looked up at each call.
 */
import type { ClientRequestConstructorOptions } from "electron";
import { ClientRequest } from "./clientRequest.ts";
import { missing } from "./missing.ts";
import { isOnline } from "./netState.ts";
import { session } from "./session.ts";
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

const notBuilt = missing("net", ["resolveHost"]);

/**
 * Copying descriptors keeps `online` a getter; spreading `built` would store its value at load
 * time.
 */
export const net: typeof built & typeof notBuilt = Object.defineProperties(notBuilt, {
  ...Object.getOwnPropertyDescriptors(built),
}) as never;
