import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from "electron";
import { createLogger, limitRepeats } from "../logging/logger.shared.ts";
import {
  type DesktopIpcArgs,
  type DesktopIpcChannel,
  type DesktopIpcResult,
  formatContractIssues,
  parseDesktopIpcArgs,
} from "./contracts.shared.ts";
import { captureDocument, copyFrameIdentity, isMainFrame } from "./pageSecurity.ts";

const logger = createLogger("ipc/main");

export interface IpcHandleOptions {
  /** Accept calls from the main frame only, and only if it has not navigated during `isAllowedSender`. */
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

/**
 * Wraps an invoke handler with sender and argument checks. The sender is checked first, so the arguments of
 * an unauthorised sender are never parsed or logged.
 */
export function createValidatedIpcHandler<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: IpcHandler<Channel>,
  { mainFrameOnly = false, isAllowedSender }: IpcHandleOptions = {},
): (event: IpcMainInvokeEvent, ...args: unknown[]) => Promise<DesktopIpcResult<Channel>> {
  const warn = limitRepeats(logger.warn);

  function refuseSender(reason: string): never {
    // The channel goes first, because the log scrubber redacts everything after "authorization:".
    warn(`[ipc] Rejected ${channel}; ${reason}`);
    throw new Error(`${reason}: ${channel}`);
  }

  return async ({ sender, senderFrame }, ...args) => {
    if (mainFrameOnly && !isMainFrame(senderFrame, sender)) {
      refuseSender("IPC request not permitted from subframe");
    }
    if (isAllowedSender) {
      const hasSameDocument = captureDocument(sender);
      const frameAtCall = copyFrameIdentity(senderFrame);
      const verdict = isAllowedSender(sender);
      const isAllowed = typeof verdict === "boolean" ? verdict : await verdict;
      if (isAllowed !== true) refuseSender("IPC request not permitted");
      if (mainFrameOnly && !(hasSameDocument() && isMainFrame(frameAtCall, sender))) {
        refuseSender("IPC request frame changed during authorization");
      }
    }
    const lookup = parseDesktopIpcArgs(channel, args);
    if (!lookup.success) {
      const paths = formatContractIssues(lookup.error.issues);
      warn(`[ipc] Rejected invalid arguments for ${channel}; paths=${paths}`, "invalid arguments");
      throw new Error(`Invalid IPC arguments: ${channel}`);
    }
    return handler(sender, ...lookup.data);
  };
}

/**
 * Wraps a listener for one-way messages; the caller attaches it to the channel. Messages from a disallowed
 * sender are dropped silently. Invalid arguments are dropped and only their paths are logged.
 */
export function createValidatedIpcListener<Channel extends DesktopIpcChannel>(
  channel: Channel,
  listener: IpcListener<Channel>,
  isAllowedSender?: (event: IpcMainEvent) => boolean,
): (event: IpcMainEvent, ...args: unknown[]) => void {
  const warn = limitRepeats(logger.warn);
  return (event, ...args) => {
    if (isAllowedSender && !isAllowedSender(event)) return;
    const lookup = parseDesktopIpcArgs(channel, args);
    if (!lookup.success) {
      const paths = formatContractIssues(lookup.error.issues);
      warn(`[ipc] Rejected invalid ${channel}; paths=${paths}`, "invalid arguments");
      return;
    }
    listener(event, ...lookup.data);
  };
}
