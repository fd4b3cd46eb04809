import { getMainRuntime } from "../platform/mainRuntime.ts";
import type { DesktopIpcChannel } from "./contracts.shared.ts";
import { createValidatedIpcHandler, type IpcHandleOptions, type IpcHandler } from "./gate.ts";

/** Answers the calls on a channel, which has one handler at a time. Returns the undo. */
export function handle<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: IpcHandler<Channel>,
  options?: IpcHandleOptions,
): () => void {
  const { channels } = getMainRuntime();
  channels.handle(channel, createValidatedIpcHandler(channel, handler, options));
  return () => channels.removeHandler(channel);
}

export const mainFrameOnly: IpcHandleOptions = { mainFrameOnly: true };
