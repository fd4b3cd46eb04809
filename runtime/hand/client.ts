/*
 * Connects to a running application over a WebSocket and returns its `Hand` with a function that
 * closes the connection.
 */
import { WebSocket } from "ws";
import type { Sent } from "./calls.shared.ts";
import type { Hand } from "./hand.ts";
import { createSocketCalls } from "./socketCalls.ts";

/** Takes the hand of the running application that answers at this address. */
export async function connectHand(address: string): Promise<{ hand: Sent<Hand>; close(): void }> {
  // Replacing only `http` also turns `https` into `wss`.
  const socket = new WebSocket(address.replace(/^http/, "ws"));
  const calls = createSocketCalls(socket, "The application has ended");
  await new Promise<void>((resolve, reject) => {
    socket.once("open", resolve);
    // The listener stays after opening, because an `error` event without one would throw.
    socket.on("error", ({ message }) =>
      reject(new Error(`No application answers at ${address}: ${message}`)),
    );
  });
  return { hand: await calls.open<Hand>(), close: () => socket.close() };
}
