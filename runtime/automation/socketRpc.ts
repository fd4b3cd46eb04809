import type { WebSocket } from "ws";
import { type Calls, createCalls } from "./rpc.shared.ts";

/** RPC over a WebSocket. Once the socket closes, calls reject with `reason`. */
export function createSocketCalls(socket: WebSocket, reason: string, api?: object): Calls {
  const calls = createCalls((message) => socket.send(message), api);
  socket.on("message", (data: Buffer, isBinary) => {
    calls.receive(isBinary ? new Uint8Array(data) : data.toString());
  });
  socket.on("close", () => calls.close(reason));
  return calls;
}
