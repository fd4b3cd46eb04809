import { ipcRenderer } from "electron";
import { config } from "zod/mini";
import {
  type DesktopIpcArgs,
  type DesktopIpcChannel,
  type DesktopIpcResult,
  parseDesktopIpcArgs,
} from "./contracts.shared.ts";

// Hosted pages forbid code made from text, and would report the attempt to their server.
config({ jitless: true });

/** Calls the main process, unless the arguments break the channel's contract: then nothing leaves the page. */
export async function invokeValidated<Channel extends DesktopIpcChannel>(
  channel: Channel,
  ...args: DesktopIpcArgs<Channel>
): Promise<DesktopIpcResult<Channel>> {
  const lookup = parseDesktopIpcArgs(channel, args);
  if (!lookup.success) throw new TypeError(`Invalid IPC arguments for ${channel}`);
  return ipcRenderer.invoke(channel, ...lookup.data);
}

export interface SerializedIpcError {
  readonly name: string;
  readonly message: string;
  readonly stack?: string;
}

export function serializeIpcError(error: unknown): SerializedIpcError {
  if (!(error instanceof Error)) return { name: "Error", message: String(error) };
  const { name, message, stack } = error;
  return stack ? { name, message, stack } : { name, message };
}

/**
 * Answers what the main process asks this page on a channel. The handler reads the arguments defensively:
 * nobody has checked them. Returns the undo.
 */
export function answerMainProcessRequests(
  channel: DesktopIpcChannel,
  handler: (...args: unknown[]) => unknown,
): () => void {
  const answer = async (_event: unknown, requestId: unknown, ...args: unknown[]) => {
    const replyChannel = `${channel}@${requestId}`;
    try {
      ipcRenderer.send(replyChannel, { resolved: await handler(...args) });
    } catch (error) {
      ipcRenderer.send(replyChannel, { rejected: serializeIpcError(error) });
    }
  };
  ipcRenderer.on(channel, answer);
  return () => ipcRenderer.removeListener(channel, answer);
}
