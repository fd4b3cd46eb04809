/*
 * Gives a sandboxed page a narrow IPC interface through Electron's context bridge. `invoke`,
 * `send` and `on` pass the channel through the same check before they reach `ipcRenderer`, and the
 * caller supplies the rule.
 */
import { contextBridge, ipcRenderer } from "electron";
import type { DesktopIpc, DesktopProcess } from "../../ipc/desktopBridge.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("ipc/bridge");

const MAX_LISTENER_LIMIT = 100;

interface SandboxedIpcOptions {
  isExposedChannel(channel: string): boolean;
  /** Prefix of the error message for a channel that is not exposed. */
  readonly refusal: string;
  /**
   * Spread after the default, so an entry called `NODE_ENV` replaces "production".
   */
  readonly environment: Readonly<Record<string, string>>;
}

/**
 * Exposes `desktopProcess` and `desktopIpc`, limited to the page's channels. The main process validates every
 * message again.
 */
export function exposeSandboxedIpcBridge({
  isExposedChannel,
  refusal,
  environment,
}: SandboxedIpcOptions): void {
  // Throws synchronously, so even a refused `invoke` throws at the call instead of returning a
  // rejected promise.
  const checked = (channel: string) => {
    if (!isExposedChannel(channel)) throw new Error(`${refusal}: ${channel}`);
    return channel;
  };
  const desktopIpc: DesktopIpc = {
    invoke: (channel, ...args) => ipcRenderer.invoke(checked(channel), ...args),
    send: (channel, ...args) => ipcRenderer.send(checked(channel), ...args),
    on: (channel, listener) => {
      // Drops the event object, because its `sender` would hand the page `ipcRenderer` itself.
      // Catching the error lets the channel's other listeners still receive the message.
      const receive = (_event: Electron.IpcRendererEvent, ...args: unknown[]) => {
        try {
          listener(...args);
        } catch (error) {
          logger.error(`IPC listener for ${channel} threw`, error);
          // The page's "error" listeners only receive errors of their own world.
          contextBridge.executeInMainWorld({ func: (thrown) => reportError(thrown), args: [error] });
        }
      };
      ipcRenderer.on(checked(channel), receive);
      return () => {
        // Removal needs the wrapper that was registered, not the page's listener. If a listener is
        // added twice, each returned function removes its own registration.
        ipcRenderer.removeListener(channel, receive);
      };
    },
    setMaxListeners: (count) => {
      // The count only sets when the emitter warns about a possible leak; it does not stop
      // listeners from being added.
      if (!Number.isInteger(count) || count < 0 || count > MAX_LISTENER_LIMIT) {
        throw new Error("Invalid IPC listener limit");
      }
      ipcRenderer.setMaxListeners(count);
    },
  };
  // `Object.freeze` is shallow, so `env` is frozen separately from the object that holds it.
  const desktopProcess: DesktopProcess = {
    platform: process.platform,
    mas: process.mas ?? false,
    env: Object.freeze({ NODE_ENV: "production", ...environment }),
  };
  contextBridge.exposeInMainWorld("desktopIpc", desktopIpc);
  contextBridge.exposeInMainWorld("desktopProcess", Object.freeze(desktopProcess));
}
