import type { WebSocket } from "ws";
import { type Calls, createCalls } from "./rpc.shared.ts";

/** Calls over a WebSocket, for as long as it is open. */
export function createSocketCalls(socket: WebSocket, reason: string, offered?: object): Calls {
  const calls = createCalls((message) => socket.send(message), offered);
  socket.on("message", (data: Buffer, isBinary) => {
    calls.receive(isBinary ? new Uint8Array(data) : data.toString());
  });
  socket.on("close", () => calls.close(reason));
  return calls;
}
