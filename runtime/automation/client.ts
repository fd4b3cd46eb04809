/*
 * Opens a WebSocket to a running application and returns its automation API as a remote object,
 * with a function that closes the connection.
 */
import { WebSocket } from "ws";
import type { Automation } from "./automation.ts";
import type { Remote } from "./rpc.shared.ts";
import { createSocketCalls } from "./socketRpc.ts";

/** Connects to the automation API of the running application at this URL. */
export async function connectAutomation(
  address: string,
): Promise<{ automation: Remote<Automation>; close(): void }> {
  // Replaces only the prefix, so `https` becomes `wss`.
  const socket = new WebSocket(address.replace(/^http/, "ws"));
  const calls = createSocketCalls(socket, "The application has exited");
  await new Promise<void>((resolve, reject) => {
    socket.once("open", resolve);
    // Stays attached after the connection opens, because an "error" event without a listener would
    // throw.
    socket.on("error", ({ message }) =>
      reject(new Error(`Cannot connect to the application at ${address}: ${message}`)),
    );
  });
  return { automation: await calls.open<Automation>(), close: () => socket.close() };
}
