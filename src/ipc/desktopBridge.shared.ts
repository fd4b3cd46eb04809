/** All that a page of ours has of the main process. Its bridge script puts both into the page, once. */
export interface DesktopIpc {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  /** The listener gets the message's arguments. Returns the undo. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** 0 lifts the limit. */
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
