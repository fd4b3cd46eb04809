import type { WebContents } from "electron";
import { getMainRuntime } from "../app/mainRuntime.ts";
import { getRootWindow } from "../rootWindow/rootWindow.ts";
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

export async function isRootWindowSender(sender: WebContents): Promise<boolean> {
  try {
    const window = await getRootWindow();
    return !window.isDestroyed() && window.webContents.id === sender.id;
  } catch {
    return false;
  }
}

export const mainFrameOnly: IpcHandleOptions = { mainFrameOnly: true };
export const rootWindowOnly: IpcHandleOptions = { isAllowedSender: isRootWindowSender, mainFrameOnly: true };
