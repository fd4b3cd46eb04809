/** A page's only access to the main process. Its bridge script exposes this and `DesktopProcess`. */
export interface DesktopIpc {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  /** The listener receives the message's arguments without the event. Returns a function that removes it. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** 0 means unlimited. */
  setMaxListeners(count: number): void;
}

export interface DesktopProcess {
  readonly platform: string;
  /** Whether this is a Mac App Store build. */
  readonly mas: boolean;
  readonly env: Readonly<Record<string, string>>;
}

declare global {
  var desktopIpc: DesktopIpc;
  var desktopProcess: DesktopProcess;
}
