import { ipcRenderer } from "electron";
import { config } from "zod/mini";
import type { Undo } from "../lang/undo.shared.ts";
import {
  type DesktopIpcArgs,
  type DesktopIpcChannel,
  type DesktopIpcResult,
  parseDesktopIpcArgs,
} from "./contracts.shared.ts";
import { subscribeToMain } from "./mainMessages.bridge.ts";

// Zod's JIT uses `new Function`, which the CSP of hosted pages blocks and reports to their server.
config({ jitless: true });

/** Invokes a channel. Rejects without sending anything if the arguments violate its contract. */
export async function invokeValidated<Channel extends DesktopIpcChannel>(
  channel: Channel,
  ...args: DesktopIpcArgs<Channel>
): Promise<DesktopIpcResult<Channel>> {
  const lookup = parseDesktopIpcArgs(channel, args);
  if (!lookup.success) throw new TypeError(`Invalid IPC arguments for ${channel}`);
  return ipcRenderer.invoke(channel, ...lookup.data);
}

export type FirstArgument<Channel extends DesktopIpcChannel> = DesktopIpcArgs<Channel>[0];

/** Resolves to the answer's `accepted` field, or to false if the call was refused or failed. */
export function wasAccepted(answer: Promise<{ accepted: boolean }>): Promise<boolean> {
  return answer.then(({ accepted }) => Boolean(accepted)).catch(() => false);
}

interface SerializedIpcError {
  readonly name: string;
  readonly message: string;
  readonly stack?: string;
}

function serializeIpcError(error: unknown): SerializedIpcError {
  if (!(error instanceof Error)) return { name: "Error", message: String(error) };
  const { name, message, stack } = error;
  return stack ? { name, message, stack } : { name, message };
}

/**
 * Handles requests from the main process and replies on `<channel>@<requestId>`. The arguments are not
 * validated, so `handler` must check them. Returns a function that removes the handler.
 */
export function answerMainProcessRequests(
  channel: DesktopIpcChannel,
  handler: (...args: unknown[]) => unknown,
): Undo {
  return subscribeToMain(channel, async (requestId, ...args) => {
    const replyChannel = `${channel}@${requestId}`;
    try {
      ipcRenderer.send(replyChannel, { resolved: await handler(...args) });
    } catch (error) {
      ipcRenderer.send(replyChannel, { rejected: serializeIpcError(error) });
    }
  });
}
