/*
 * Runs beside the page in a world of its own and hands a preload script its `require`, `process`
 * and modules. Messages to the main process leave through `send`; those from it reach `receive`,
 * which raises an event on `ipcRenderer` or settles the promise that `invoke` left in `replies`.
 * What the script exposes travels through `crossing` and `pageWorld`, and waits in
 * `waitingForPage` until the page's world has joined. The module sets all this up while it loads,
 * before `run` starts a script.
 */
import { createCloner } from "../ipc/clone.shared.ts";
import { createCrossing, type Packed } from "./crossing.ts";
import { provideDisplayMedia } from "./displayCapture.ts";
import { followVisibility } from "./documentVisibility.ts";
import { Emitter } from "./emitter.ts";
import { joinWorlds } from "./joinWorlds.ts";
import { fetchFromOwnSchemes } from "./ownSchemes.ts";
import type { BridgeMessage } from "./pageWorld.ts";
import { guardPermissions } from "./permissionGuards.ts";
import { guardSockets } from "./sockets.ts";
import { simulateSoundDevices } from "./soundDevices.ts";
import { ask } from "./syncRequest.ts";
import { settings } from "./worldSettings.ts";

/** Entry point of the bridge world. Provides the APIs that Electron gives a sandboxed preload script. */

declare global {
  interface Uint8Array {
    toBase64(): string;
  }
  interface Uint8ArrayConstructor {
    fromBase64(text: string): Uint8Array<ArrayBuffer>;
  }
}

followVisibility();
simulateSoundDevices();
guardPermissions();
provideDisplayMedia();
fetchFromOwnSchemes();
guardSockets();

const bridge = settings.bridge!;
const cloner = createCloner({
  encode: (bytes) => bytes.toBase64(),
  decode: (text) => Uint8Array.fromBase64(text),
});

// --- Messages to and from the main process ---

const post = (globalThis as unknown as Record<string, (message: string) => void>)[settings.send]!;
const replies = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
let lastInvocation = 0;

function send(header: readonly unknown[], value: unknown): void {
  // The header is JSON without line breaks.
  post(`${JSON.stringify(header)}\n${cloner.pack(value)}`);
}

function checkChannel(channel: unknown): void {
  if (typeof channel !== "string") throw new TypeError("Missing required channel argument");
}

class IpcRenderer extends Emitter {
  send(channel: string, ...parameters: unknown[]): void {
    checkChannel(channel);
    send(["send", channel], parameters);
  }

  invoke(channel: string, ...parameters: unknown[]): Promise<unknown> {
    checkChannel(channel);
    lastInvocation += 1;
    const id = lastInvocation;
    return new Promise((resolve, reject) => {
      // Sent before it is registered: if a parameter cannot be packed, the promise rejects and no
      // entry is left behind. The reply cannot come in between, since `receive` runs in a
      // microtask.
      send(["invoke", channel, id], parameters);
      const fail = (error: Error) =>
        reject(new Error(`Error invoking remote method '${channel}': ${error.message}`));
      replies.set(id, { resolve, reject: fail });
    });
  }

  /** Unlike in Electron, may overtake earlier messages. */
  sendSync(channel: string, ...parameters: unknown[]): unknown {
    checkChannel(channel);
    return cloner.unpack(ask<string>({ type: "message", channel, parameters: cloner.pack(parameters) }));
  }

  postMessage(): never {
    throw new Error("ipcRenderer.postMessage is not part of the stand-in");
  }
}

const ipcRenderer = new IpcRenderer();

function receive(message: string): void {
  // The first line break ends the header; later ones belong to the value. The header
  // `["result",3]` settles invocation 3, while after "message" the target is a channel.
  const end = message.indexOf("\n");
  const [kind, target] = JSON.parse(message.slice(0, end));
  const value = cloner.unpack(message.slice(end + 1));
  if (kind === "message") {
    try {
      ipcRenderer.emit(target, { sender: ipcRenderer, ports: [] }, ...(value as unknown[]));
    } catch (error) {
      reportError(error);
    }
    return;
  }
  const reply = replies.get(target);
  // Removed before it settles, so a second reply with the same id finds nothing and is ignored.
  replies.delete(target);
  if (kind === "result") reply?.resolve(value);
  else reply?.reject(new Error(value as string));
}

// In a microtask, because the page dispatches no events while it waits in `window.open`. `queueMicrotask` would
// do nothing in a blank popup, which replaces its first document.
Object.defineProperty(globalThis, settings.receive, {
  value: (message: string) => void Promise.resolve(message).then(receive),
});

// --- The main world ---

const waitingForPage: (() => void)[] = [];
let pageJoined = false;
/**
 * The two need each other, so `crossing` gets a function that looks up `pageWorld` when it sends.
 */
const crossing = createCrossing(() => pageWorld);
const pageWorld = joinWorlds(
  { greeting: settings.greeting, own: "bridge", other: "page" },
  (message) => crossing.answer(message),
  () => {
    // If the worlds join while `joinWorlds` still runs, `pageWorld` is not yet assigned. That does
    // no harm, because no script has run and the queue is empty.
    pageJoined = true;
    for (const waiting of waitingForPage.splice(0)) waiting();
  },
);

// A new popup dispatches no events until its opener's script continues, so retry the handshake. The main
// process delays the popup's first document until it receives "worlds-joined".
if (!pageJoined) {
  setTimeout(() => {
    pageWorld.greet();
    send(["worlds-joined"], null);
  });
}

function callPage(message: BridgeMessage): unknown {
  return crossing.unpack(pageWorld.call(message) as Packed);
}

const contextBridge = {
  exposeInMainWorld(key: string, api: unknown): void {
    // Packed now even if the call has to wait: later changes to plain members of `api` do not
    // reach the page, and a value that cannot cross throws in the caller.
    const message: BridgeMessage = { type: "expose", key, api: crossing.pack(api) };
    // In a new popup this world runs before the main world has joined, so defer the call.
    if (pageJoined) callPage(message);
    else waitingForPage.push(() => callPage(message));
  },
  executeInMainWorld({
    func,
    args = [],
  }: {
    func: (...parameters: never[]) => unknown;
    args?: unknown[];
  }): unknown {
    // The function crosses as source text. It loses its closure and has to live on its parameters
    // and the page's globals.
    const message: BridgeMessage = {
      type: "execute",
      code: String(func),
      parameters: args.map(crossing.pack),
    };
    if (pageJoined) return callPage(message);
    // The result of a deferred call is dropped, and the caller gets undefined.
    waitingForPage.push(() => callPage(message));
    return undefined;
  },
  exposeInIsolatedWorld(): never {
    throw new Error("contextBridge.exposeInIsolatedWorld is not part of the stand-in");
  },
};

// --- webFrame ---

const webFrame = {
  getZoomFactor: (): number => ask<number>({ type: "zoom" }),
  insertCSS(css: string): string {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    document.adoptedStyleSheets.push(sheet);
    // The number of sheets after the insertion: with two adopted before, the key is "3".
    return String(document.adoptedStyleSheets.length);
  },
};

// --- The preload script's environment ---

const process = Object.assign(new Emitter(), bridge.process, {
  type: "renderer",
  sandboxed: true,
  contextIsolated: true,
  isMainFrame: window.top === window,
  getSystemVersion: () => bridge.systemVersion,
  nextTick: (callback: (...parameters: unknown[]) => void, ...parameters: unknown[]) =>
    queueMicrotask(() => callback(...parameters)),
  cwd: () => "/",
});

/**
 * `Emitter` carries itself as `EventEmitter`, so a script may use `require("events")` as the class
 * or take the class out of it.
 */
const modules: Record<string, unknown> = {
  electron: { contextBridge, ipcRenderer, webFrame },
  events: Object.assign(Emitter, { EventEmitter: Emitter }),
  url: { URL, URLSearchParams },
};
modules["electron/renderer"] = modules.electron;
modules["electron/common"] = modules.electron;

function require(name: string): unknown {
  const found = modules[name.replace(/^node:/, "")];
  if (found === undefined) throw new Error(`module not found: ${name}`);
  return found;
}

type BridgeScript = (
  require: (name: string) => unknown,
  process: unknown,
  module: { exports: object },
  exports: object,
  global: unknown,
) => void;

/**
 * A script that throws is logged and reported to the main process, and the exception goes no
 * further. Errors that it raises later, in callbacks, do not pass here. Nothing reads
 * `module.exports` afterwards.
 */
export function run(script: BridgeScript): void {
  const module = { exports: {} };
  try {
    script(require, process, module, module.exports, globalThis);
  } catch (error) {
    console.error(`Unable to load preload script: ${bridge.path}`);
    console.error(error);
    send(["preload-error"], error);
  }
}
