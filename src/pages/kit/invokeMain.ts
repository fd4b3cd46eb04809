import type { DesktopIpcArgs, DesktopIpcChannel, DesktopIpcResult } from "../../ipc/contracts.shared.ts";

/** `desktopIpc.invoke` with argument and result types taken from the channel contracts. */
export function invokeMain<Channel extends DesktopIpcChannel>(
  channel: Channel,
  ...args: DesktopIpcArgs<Channel>
): Promise<DesktopIpcResult<Channel>> {
  if (!globalThis.desktopIpc)
    return Promise.reject(new Error("Sandboxed renderer IPC bridge is unavailable"));
  return desktopIpc.invoke(channel, ...args) as Promise<DesktopIpcResult<Channel>>;
}
