import { WebSocket } from "ws";
import type { Automation } from "./automation.ts";
import type { Sent } from "./rpc.shared.ts";
import { createSocketCalls } from "./socketRpc.ts";

/** Takes the hand of the running application that answers at this address. */
export async function connectAutomation(
  address: string,
): Promise<{ automation: Sent<Automation>; close(): void }> {
  const socket = new WebSocket(address.replace(/^http/, "ws"));
  const calls = createSocketCalls(socket, "The application has ended");
  await new Promise<void>((resolve, reject) => {
    socket.once("open", resolve);
    socket.on("error", ({ message }) =>
      reject(new Error(`No application answers at ${address}: ${message}`)),
    );
  });
  return { automation: await calls.open<Automation>(), close: () => socket.close() };
}
