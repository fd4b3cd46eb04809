import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import type { TestContext } from "node:test";
import { setImmediate } from "node:timers/promises";
import { setUpTranslator } from "../i18n/translate.shared.ts";
import { type DesktopIpcChannel, parseDesktopIpcArgs } from "../ipc/contracts.shared.ts";
import type { Server } from "../servers/server.shared.ts";
import { setCurrentViewState, setLastSelectedServerUrl } from "../state/settings/currentView.shared.ts";
import type { PalvixState } from "../store/accounts/accounts.shared.ts";
import { desktopStore, INITIAL_STATE, markStoreReady, rootStateAtom } from "../store/store.shared.ts";

// biome-ignore lint/suspicious/noExplicitAny: each handler knows the arguments of its own channel
type Handlers = Partial<Record<DesktopIpcChannel, (...args: any[]) => unknown>>;

/**
 * Gives the root page's modules the globals that they use, with `handlers` in place of the main process. The
 * store starts empty and timers are mocked. Arguments that break a channel's contract fail the test.
 */
export function fakeMainProcess(t: TestContext, handlers: Handlers = {}) {
  const calls: { channel: DesktopIpcChannel; args: unknown[] }[] = [];
  const messages = new EventEmitter();
  const window = new EventTarget();
  const navigator = { onLine: true };
  const desktopIpc = {
    async invoke(channel: DesktopIpcChannel, ...args: unknown[]) {
      calls.push({ channel, args });
      return handlers[channel] ? handlers[channel](...args) : { success: true };
    },
    on(channel: string, listener: (...args: unknown[]) => void) {
      messages.on(channel, listener);
      return () => messages.off(channel, listener);
    },
  };
  Object.defineProperty(globalThis, "navigator", { value: navigator, configurable: true });
  Object.assign(globalThis, {
    desktopIpc,
    document: { visibilityState: "visible" },
    addEventListener: window.addEventListener.bind(window),
    removeEventListener: window.removeEventListener.bind(window),
  });

  t.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"] });
  for (const level of ["info", "warn", "error"] as const) t.mock.method(console, level, () => {});
  t.after(() => {
    const refused = calls.filter(({ channel, args }) => !parseDesktopIpcArgs(channel, args).success);
    assert.deepEqual(refused, []);
  });
  void setUpTranslator();
  markStoreReady();
  desktopStore.set(rootStateAtom, INITIAL_STATE);
  setCurrentViewState("add-new-server");
  setLastSelectedServerUrl("");

  return {
    handlers,
    /** The invoked channels, in order. */
    listChannels: () => calls.map(({ channel }) => channel),
    /** The first argument of each call of `channel`. */
    listRequests: (channel: DesktopIpcChannel) =>
      calls.filter((call) => call.channel === channel).map(({ args }) => args[0]),
    send: (channel: string, message?: unknown) => void messages.emit(channel, message),
    setState(palvix: Partial<PalvixState>, servers: readonly Server[] = []): void {
      desktopStore.set(rootStateAtom, { palvix: { ...INITIAL_STATE.palvix, ...palvix }, servers });
    },
    setOnline(isOnline: boolean): void {
      navigator.onLine = isOnline;
      window.dispatchEvent(new Event(isOnline ? "online" : "offline"));
    },
    /** Lets pending promises settle, before and after moving the clock. */
    async wait(milliseconds = 0): Promise<void> {
      await setImmediate();
      t.mock.timers.tick(milliseconds);
      await setImmediate();
    },
  };
}
