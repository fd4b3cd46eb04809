import { EventEmitter } from "node:events";
import type { IpcMainEvent, WebContents } from "electron";
import type { DesktopIpc } from "../ipc/desktopBridge.shared.ts";
import { installMainRuntime, type MainRuntime } from "../platform/mainRuntime.ts";
import { freshModules } from "./freshModules.ts";

/**
 * Simulates a main process and its pages inside one test process. Each page loads its own module instances
 * and so has its own store. As with real IPC, messages are cloned and delivered asynchronously, in order.
 */

type Handler = (event: { sender: WebContents }, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();
const listeners = new EventEmitter();
const pages: TestPageProcess[] = [];

export const runtime = {
  channels: {
    handle: (channel: string, handler: Handler) => handlers.set(channel, handler),
    on: (channel: string, listener: (...args: unknown[]) => void) => listeners.on(channel, listener),
  },
  listPages: () => pages.map(({ contents }) => contents),
} as unknown as MainRuntime;

installMainRuntime(runtime);

/** Returns a queue that runs deliveries in order, one per event-loop turn. */
function createDeliveryQueue(): (deliver: () => unknown) => void {
  let last: Promise<unknown> = Promise.resolve();
  return (deliver) => {
    last = last.then(() => new Promise((resolve) => setImmediate(resolve))).then(() => void deliver());
  };
}

/** Waits enough event-loop turns for any message exchange in these tests to finish. */
export async function settle(): Promise<void> {
  for (let turn = 0; turn < 50; turn += 1) await new Promise((resolve) => setImmediate(resolve));
}

export interface TestPageProcess {
  readonly contents: WebContents & EventEmitter;
  /** All messages and replies that the page received, in order. */
  readonly received: { readonly channel: string; readonly value: unknown }[];
  readonly bridge: DesktopIpc;
  /** Imports this page's own instance of a module, separate from the main process's. */
  load<Module>(url: string): Promise<Module>;
}

export function openPage(): TestPageProcess {
  const id = pages.length + 1;
  const received: TestPageProcess["received"] = [];
  const inbox = new EventEmitter();
  const toPage = createDeliveryQueue();
  const toMain = createDeliveryQueue();
  const mainFrame = { processId: id, frameToken: "main" };
  const contents = Object.assign(new EventEmitter(), {
    id,
    mainFrame,
    isDestroyed: () => false,
    send(channel: string, value: unknown) {
      const copy = structuredClone(value);
      toPage(() => {
        received.push({ channel, value: copy });
        inbox.emit(channel, copy);
      });
    },
  }) as unknown as TestPageProcess["contents"];

  const bridge: DesktopIpc = {
    send(channel, ...args) {
      const copy = structuredClone(args);
      const event = { sender: contents, senderFrame: mainFrame } as unknown as IpcMainEvent;
      toMain(() => listeners.emit(channel, event, ...copy));
    },
    invoke(channel, ...args) {
      const { promise, resolve, reject } = Promise.withResolvers<unknown>();
      toMain(async () => {
        try {
          const value = structuredClone(await handlers.get(channel)!({ sender: contents }, ...args));
          toPage(() => {
            received.push({ channel, value });
            resolve(value);
          });
        } catch (error) {
          toPage(() => reject(error));
        }
      });
      return promise;
    },
    on(channel, listener) {
      inbox.on(channel, listener);
      return () => inbox.off(channel, listener);
    },
    setMaxListeners: () => {},
  };

  const load = freshModules(import.meta.url);
  const page: TestPageProcess = {
    contents,
    received,
    bridge,
    async load(url) {
      // Modules check for `desktopIpc` at import time to detect that they run in a page.
      globalThis.desktopIpc = bridge;
      try {
        return await load(url);
      } finally {
        Reflect.deleteProperty(globalThis, "desktopIpc");
      }
    },
  };
  pages.push(page);
  return page;
}
