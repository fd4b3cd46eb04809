import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from "electron";
import { compile } from "zod/mini";
import { createLogger } from "../logging/logger.shared.ts";
import {
  type ContractLookup,
  type DesktopIpcArgs,
  type DesktopIpcChannel,
  type DesktopIpcResult,
  formatContractIssues,
  getContract,
  parseByContract,
} from "./contracts.shared.ts";
import { captureDocument, isMainFrame } from "./pageSecurity.ts";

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

/** Compiling a schema takes as long as some hundred messages do, and makes each one after it several times cheaper. */
const MESSAGES_WORTH_COMPILING = 200;

function createArgsParser<Channel extends DesktopIpcChannel>(
  channel: Channel,
): (args: readonly unknown[]) => ContractLookup<DesktopIpcArgs<Channel>> {
  const contract = getContract(channel);
  let messages = 0;
  let compiled: typeof contract.args | undefined;
  return (args) => {
    messages += 1;
    if (messages === MESSAGES_WORTH_COMPILING) compiled = compile(contract.args);
    return parseByContract(compiled ?? contract.args, args);
  };
}

function refuseSender(channel: DesktopIpcChannel, reason: string): never {
  // The channel comes first: the log hides whatever follows "authorization:".
  logger.warn(`[ipc] Rejected ${channel}; ${reason}`);
  throw new Error(`${reason}: ${channel}`);
}

/** Settles who is asking before it looks at what was sent: a stranger's arguments are neither read nor logged. */
export function createValidatedIpcHandler<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: IpcHandler<Channel>,
  { mainFrameOnly = false, isAllowedSender }: IpcHandleOptions = {},
): (event: IpcMainInvokeEvent, ...args: unknown[]) => Promise<DesktopIpcResult<Channel>> {
  const parseArgs = createArgsParser(channel);
  return async ({ sender, senderFrame }, ...args) => {
    if (mainFrameOnly && !isMainFrame(senderFrame, sender)) {
      refuseSender(channel, "IPC request not permitted from subframe");
    }
    if (isAllowedSender) {
      const hasSameDocument = captureDocument(sender);
      const verdict = isAllowedSender(sender);
      const isAllowed = typeof verdict === "boolean" ? verdict : await verdict;
      if (isAllowed !== true) refuseSender(channel, "IPC request not permitted");
      if (mainFrameOnly && !(hasSameDocument() && isMainFrame(senderFrame, sender))) {
        refuseSender(channel, "IPC request frame changed during authorization");
      }
    }
    const lookup = parseArgs(args);
    if (!lookup.success) {
      const paths = formatContractIssues(lookup.error.issues);
      logger.warn(`[ipc] Rejected invalid arguments for ${channel}; paths=${paths}`);
      throw new Error(`Invalid IPC arguments: ${channel}`);
    }
    return handler(sender, ...lookup.data);
  };
}

/**
 * For one-way messages; the caller attaches it to the channel. A refused sender leaves no trace, and bad arguments
 * only their paths in the log.
 */
export function createValidatedIpcListener<Channel extends DesktopIpcChannel>(
  channel: Channel,
  listener: IpcListener<Channel>,
  isAllowedSender?: (event: IpcMainEvent) => boolean,
): (event: IpcMainEvent, ...args: unknown[]) => void {
  const parseArgs = createArgsParser(channel);
  return (event, ...args) => {
    if (isAllowedSender && !isAllowedSender(event)) return;
    const lookup = parseArgs(args);
    if (!lookup.success) {
      logger.warn(`[ipc] Rejected invalid ${channel}; paths=${formatContractIssues(lookup.error.issues)}`);
      return;
    }
    listener(event, ...lookup.data);
  };
}
