import type { DesktopIpcArgs, DesktopIpcChannel, DesktopIpcResult } from "../../ipc/contracts.shared.ts";

/** Calls the main process on a channel of the contract table, with its types. */
export function invokeMain<Channel extends DesktopIpcChannel>(
  channel: Channel,
  ...args: DesktopIpcArgs<Channel>
): Promise<DesktopIpcResult<Channel>> {
  return desktopIpc.invoke(channel, ...args) as Promise<DesktopIpcResult<Channel>>;
}
