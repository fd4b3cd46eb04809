import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from "electron";
import type { Undo } from "../lang/undo.shared.ts";
import { getMainRuntime } from "../platform/mainRuntime.ts";
import type { ACTION_BUS_FORWARD_CHANNEL } from "../store/actionBusProtocol.shared.ts";
import type { DesktopIpcArgs, DesktopIpcChannel, DesktopIpcResult } from "./contracts.shared.ts";
import {
  createValidatedIpcHandler,
  createValidatedIpcListener,
  type IpcHandleOptions,
  type IpcHandler,
  type IpcListener,
} from "./gate.ts";

type RawListener = (event: IpcMainEvent, ...args: unknown[]) => void;

/** Registers a validated invoke handler. A channel can have only one handler at a time. */
export function handle<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: IpcHandler<Channel>,
  options?: IpcHandleOptions,
): Undo {
  const { channels } = getMainRuntime();
  channels.handle(channel, createValidatedIpcHandler(channel, handler, options));
  return () => channels.removeHandler(channel);
}

/**
 * Registers an invoke handler that checks the sender and the arguments itself, because it answers a refusal
 * with a value instead of an error.
 */
export function handleUnvalidated<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: (event: IpcMainInvokeEvent, ...args: unknown[]) => Promise<DesktopIpcResult<Channel>>,
): Undo {
  const { channels } = getMainRuntime();
  channels.handle(channel, handler);
  return () => channels.removeHandler(channel);
}

/** Listens for one-way messages. Only valid messages from an allowed sender reach `listener`. */
export function handleOneWay<Channel extends DesktopIpcChannel>(
  channel: Channel,
  listener: IpcListener<Channel>,
  isAllowedSender: (event: IpcMainEvent) => boolean,
): Undo {
  return addListener(channel, createValidatedIpcListener(channel, listener, isAllowedSender));
}

/**
 * Replies to `ipcRenderer.sendSync`, which blocks the page until then. A message with invalid arguments or from
 * a disallowed sender gets null.
 */
export function handleSync<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: (sender: WebContents, ...args: DesktopIpcArgs<Channel>) => DesktopIpcResult<Channel>,
  isAllowedSender: (event: IpcMainEvent) => boolean,
): Undo {
  let reply: DesktopIpcResult<Channel> | null;
  const listener = createValidatedIpcListener(
    channel,
    ({ sender }, ...args) => {
      reply = handler(sender, ...args);
    },
    isAllowedSender,
  );
  return addListener(channel, (event, ...args) => {
    reply = null;
    try {
      listener(event, ...args);
    } finally {
      event.returnValue = reply;
    }
  });
}

/** Listens for the actions that pages forward. The action bus validates each sender and action itself. */
export function handleForwardedActions(
  channel: typeof ACTION_BUS_FORWARD_CHANNEL,
  listener: RawListener,
): Undo {
  return addListener(channel, listener);
}

function addListener(channel: string, listener: RawListener): Undo {
  const { channels } = getMainRuntime();
  channels.on(channel, listener);
  return () => channels.removeListener(channel, listener);
}

export const mainFrameOnly: IpcHandleOptions = { mainFrameOnly: true };
