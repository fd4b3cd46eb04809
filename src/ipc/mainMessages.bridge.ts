import { ipcRenderer } from "electron";
import type { Undo } from "../lang/undo.shared.ts";
import { reportUnhandledError } from "../logging/logger.shared.ts";
import type { DesktopIpcArgs, DesktopIpcChannel, DesktopIpcResult } from "./contracts.shared.ts";

/** Sends a one-way message. It is only type-checked here; the main process validates it. */
export function sendReport<Channel extends DesktopIpcChannel>(
  channel: Channel,
  ...args: DesktopIpcArgs<Channel>
): void {
  ipcRenderer.send(channel, ...args);
}

/** Blocks the page until the main process replies. Returns null if it rejects the message. */
export function sendSync<Channel extends DesktopIpcChannel>(
  channel: Channel,
  ...args: DesktopIpcArgs<Channel>
): DesktopIpcResult<Channel> | null {
  return ipcRenderer.sendSync(channel, ...args);
}

/**
 * Listens to messages from the main process. Withholds Electron's event, which leads to `ipcRenderer`, and
 * keeps a listener that throws from starving the others.
 */
export function subscribeToMain(channel: string, listener: (...args: unknown[]) => void): Undo {
  const receive = (_event: unknown, ...args: unknown[]) => {
    try {
      listener(...args);
    } catch (error) {
      reportUnhandledError(error);
    }
  };
  ipcRenderer.on(channel, receive);
  return () => {
    ipcRenderer.removeListener(channel, receive);
  };
}
