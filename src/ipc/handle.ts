import type { IpcMainEvent, WebContents } from "electron";
import { getMainRuntime } from "../app/mainRuntime.ts";
import { getRootWindow } from "../rootWindow/rootWindow.ts";
import type { DesktopIpcChannel } from "./contracts.shared.ts";
import {
  createValidatedIpcHandler,
  createValidatedIpcListener,
  type IpcHandleOptions,
  type IpcHandler,
  type IpcListener,
} from "./gate.ts";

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

/** Hears a one-way channel: from every page, or from `page` alone. Returns the undo. */
export function receive<Channel extends DesktopIpcChannel>(
  channel: Channel,
  listener: IpcListener<Channel>,
  { isAllowedSender, page }: { isAllowedSender?: (event: IpcMainEvent) => boolean; page?: WebContents } = {},
): () => void {
  const source = page ? page.ipc : getMainRuntime().channels;
  const validated = createValidatedIpcListener(channel, listener, isAllowedSender);
  source.on(channel, validated);
  return () => source.removeListener(channel, validated);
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
