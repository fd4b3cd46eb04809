import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { fileURLToPath } from "node:url";
import vm from "node:vm";
import { buildSync } from "esbuild";

/* Runs a bridge script without a browser: bundled as it ships, against a fake Electron and page. */

// biome-ignore lint/suspicious/noExplicitAny: a hosted page can call any member with anything.
type Untyped = any;

export const PAGE_ROOT = "https://here.example/";

/** `script` is relative to this file. */
function bundleBridgeScript(script: string): string {
  const { outputFiles } = buildSync({
    entryPoints: [fileURLToPath(new URL(script, import.meta.url))],
    bundle: true,
    minify: true,
    write: false,
    format: "cjs",
    platform: "browser",
    external: ["electron"],
  });
  return outputFiles[0]!.text;
}

const bundles = new Map<string, string>();

export interface BridgeSetting {
  readonly process?: object;
  readonly globals?: object;
  /** Answers the script's invokes. */
  readonly answer?: (channel: string) => unknown;
}

export const loadWorkspaceBridge = (setting: BridgeSetting = {}) =>
  loadBridge("../hostedPages/bridge/workspace.bridge.ts", setting);

/** `script` is relative to this file. */
export function loadBridge(script: string, setting: BridgeSetting) {
  const code = bundles.get(script) ?? bundleBridgeScript(script);
  bundles.set(script, code);
  const messages: unknown[][] = [];
  const logs: string[] = [];
  const idleCallbacks: (() => void)[] = [];
  const main = { answer: setting.answer ?? ((): unknown => PAGE_ROOT) };
  const send = (...message: unknown[]) => void messages.push(structuredClone(message));
  const ipcRenderer = Object.assign(new EventEmitter(), {
    send,
    async invoke(channel: string, ...args: unknown[]) {
      send(channel, ...args);
      return main.answer(channel);
    },
  });
  const listeners = new EventEmitter();
  const addEventListener = (type: string, listener: () => void) => void listeners.on(type, listener);
  const log = (_scope: string, message: string) => logs.push(message);
  const window: Untyped = vm.createContext(
    {
      ...{ URL, DOMException, Uint8Array, Event, EventTarget, CustomEvent, crypto },
      ...{ queueMicrotask, setTimeout, clearTimeout, Date },
      requestIdleCallback: (callback: () => void) => idleCallbacks.push(callback),
      console: { warn: log, error: log },
      location: { href: `${PAGE_ROOT}inbox` },
      navigator: { userActivation: { isActive: true } },
      navigation: new EventTarget(),
      addEventListener,
      open: () => null,
      document: {
        readyState: "loading",
        documentElement: { lang: "en" },
        visibilityState: "visible",
        hasFocus: () => true,
        addEventListener,
      },
      ...setting.globals,
    },
    { codeGeneration: { strings: false } },
  );
  vm.runInContext("globalThis.window = globalThis", window);

  const contextBridge = {
    exposeInMainWorld: (name: string, api: object) => Object.assign(window, { [name]: api }),
    // As in Electron, only the function's source text crosses over.
    executeInMainWorld: ({ func, args = [] }: { func: () => unknown; args?: unknown[] }) =>
      vm.runInContext(`(${func})`, window)(...args),
  };
  const require = (name: string) => {
    assert.equal(name, "electron");
    return { ipcRenderer, contextBridge, webFrame: { insertCSS() {} } };
  };
  const process = {
    ...{ platform: "darwin", isMainFrame: true, argv: [], env: {}, getSystemVersion: () => "10.0.22631" },
    ...setting.process,
  };
  vm.compileFunction(code, ["require", "process"], { parsingContext: window })(require, process);
  for (const callback of idleCallbacks) callback();

  return {
    window,
    api: window.Zorbel as Untyped,
    main,
    logs,
    startUpMessages: messages.splice(0),
    /** Returns the messages sent and invoked since the last call, each as [channel, ...arguments]. */
    takeMessages: () => messages.splice(0),
    push: (channel: string, ...args: unknown[]) =>
      ipcRenderer.emit(channel, { sender: ipcRenderer }, ...args),
    /** Calls the listeners that the script has added to the window or the document. */
    dispatch: (type: string, event: object) => listeners.emit(type, { type, ...event }),
  };
}

/** Waits until pending promise callbacks have run. */
export const settle = () => new Promise((resolve) => setImmediate(resolve));
