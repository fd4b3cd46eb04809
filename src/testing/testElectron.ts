/*
 * Lets tests decide when a page loads, answers a script, crashes or goes away. Views and windows
 * each own a fake page that records calls as pending promises, and the test settles those through
 * the recorded entries.
 */
import { EventEmitter } from "node:events";
import { runInNewContext } from "node:vm";
import type { BrowserWindowConstructorOptions } from "electron";
import { BaseWindow, View } from "../../runtime/electron.ts";

// Replaces "electron" with the stand-in's windows but fake `WebContents`. The fakes act only when a test
// drives them, so they work with mocked timers.
export * from "../../runtime/electron.ts";

/**
 * Shared by views and windows, so page ids are unique within this module instance and start at 1.
 */
let lastPageId = 0;

interface Call extends PromiseWithResolvers<unknown> {
  readonly text: string;
}

/**
 * The caller's promise stays pending until the test calls `resolve` or `reject` on the recorded
 * entry.
 */
function record(calls: Call[], text: string): Promise<unknown> {
  const call = { text, ...Promise.withResolvers() };
  calls.push(call);
  return call.promise;
}

export class FakeWebContents extends EventEmitter {
  readonly id = ++lastPageId;
  readonly ipc = Object.assign(new EventEmitter(), { handle: () => {} });
  readonly loads: Call[] = [];
  readonly scripts: Call[] = [];
  /** Each message as its channel and arguments. */
  readonly sent: unknown[][] = [];
  /** The `dataset` of the document's root element. */
  readonly dataset: Record<string, string> = {};
  readonly mainFrame = {
    // Unlike the page's own `executeJavaScript`, this runs the code at once. The fake itself
    // serves as the root element, so a script that sets `document.documentElement.dataset.theme`
    // writes to `dataset` here.
    executeJavaScript: async (code: string) => runInNewContext(code, { document: { documentElement: this } }),
  };
  #isDestroyed = false;

  send = (...message: unknown[]) => void this.sent.push(message);
  isDestroyed = () => this.#isDestroyed;
  isCrashed = () => false;
  isFocused = () => false;
  setWindowOpenHandler = () => {};
  setZoomMode = () => {};
  loadURL = (url: string) => record(this.loads, url);
  executeJavaScript = (code: string) => record(this.scripts, code);
  forcefullyCrashRenderer = () => this.emitRenderProcessGone("killed");

  emitRenderProcessGone(reason: string): void {
    this.emit("render-process-gone", {}, { reason });
  }

  close(): void {
    // Set before the event, so "destroyed" listeners already see `isDestroyed()` return true.
    this.#isDestroyed = true;
    this.emit("destroyed");
  }
}

export class WebContentsView extends View {
  readonly webContents = new FakeWebContents();
}

export class BrowserWindow extends BaseWindow {
  readonly webContents = new FakeWebContents();

  constructor(options: BrowserWindowConstructorOptions) {
    super(options);
    this.setContentView(new View());
    const page = this.webContents;
    this.once("closed", () => page.close());
  }

  loadURL(url: string): Promise<unknown> {
    return this.webContents.loadURL(url);
  }
}
