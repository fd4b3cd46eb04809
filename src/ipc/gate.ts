import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import {
  type DesktopIpcArgs,
  type DesktopIpcChannel,
  type DesktopIpcResult,
  formatContractIssues,
  parseDesktopIpcArgs,
} from "./contracts.shared.ts";
import { isMainFrame } from "./pageSecurity.ts";

const logger = createLogger("ipc/main");

export interface IpcHandleOptions {
  /** Only the document that the page shows, and only while it still shows it once the sender is authorised. */
  readonly mainFrameOnly?: boolean;
  readonly isAllowedSender?: (sender: WebContents) => boolean | Promise<boolean>;
}

export type IpcHandler<Channel extends DesktopIpcChannel> = (
  sender: WebContents,
  ...args: DesktopIpcArgs<Channel>
) => DesktopIpcResult<Channel> | Promise<DesktopIpcResult<Channel>>;

export type IpcListener<Channel extends DesktopIpcChannel> = (
  event: IpcMainEvent,
  ...args: DesktopIpcArgs<Channel>
) => void;

/** Settles who is asking before it looks at what was sent: a stranger's arguments are neither read nor logged. */
export function createValidatedIpcHandler<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: IpcHandler<Channel>,
  { mainFrameOnly = false, isAllowedSender }: IpcHandleOptions = {},
): (event: IpcMainInvokeEvent, ...args: unknown[]) => Promise<DesktopIpcResult<Channel>> {
  return async ({ sender, senderFrame }, ...args) => {
    if (mainFrameOnly && !isMainFrame(senderFrame, sender)) {
      throw new Error(`IPC request not permitted from subframe: ${channel}`);
    }
    if (isAllowedSender) {
      const verdict = isAllowedSender(sender);
      const isAllowed = typeof verdict === "boolean" ? verdict : await verdict;
      if (isAllowed !== true) throw new Error(`IPC request not permitted: ${channel}`);
      if (mainFrameOnly && !isMainFrame(senderFrame, sender)) {
        throw new Error(`IPC request frame changed during authorization: ${channel}`);
      }
    }
    const lookup = parseDesktopIpcArgs(channel, args);
    if (!lookup.success) {
      const paths = formatContractIssues(lookup.error.issues);
      logger.warn(`[ipc] Rejected invalid arguments for ${channel}; paths=${paths}`);
      throw new Error(`Invalid IPC arguments: ${channel}`);
    }
    return handler(sender, ...lookup.data);
  };
}

/** For one-way messages: a refused sender leaves no trace, and bad arguments only their paths in the log. */
export function createValidatedIpcListener<Channel extends DesktopIpcChannel>(
  channel: Channel,
  listener: IpcListener<Channel>,
  isAllowedSender?: (event: IpcMainEvent) => boolean,
): (event: IpcMainEvent, ...args: unknown[]) => void {
  return (event, ...args) => {
    if (isAllowedSender && !isAllowedSender(event)) return;
    const lookup = parseDesktopIpcArgs(channel, args);
    if (!lookup.success) {
      logger.warn(`[ipc] Rejected invalid ${channel}; paths=${formatContractIssues(lookup.error.issues)}`);
      return;
    }
    listener(event, ...lookup.data);
  };
}
