import { EventEmitter } from "node:events";
import type { WebPreferences } from "electron";
import type { PageControl, PageHost } from "./pageHost.ts";
import type { WebFrameMain } from "./webFrameMain.ts";

export class WebContents extends EventEmitter {
  readonly id: number = 0;
}

export interface PageOptions {
  readonly webPreferences?: WebPreferences;
  readonly host: PageHost;
  /** `options.webContents` of a window that another page opened: the page exists already, and is taken over. */
  readonly opened?: unknown;
}

/** Raises 'web-contents-created' before it returns; the page itself follows when the browser is there. */
export function createWebContents(_options: PageOptions): WebContents {
  throw new Error("createWebContents is not built yet");
}

/** What the shell may do to a page beside Electron's own interface. */
export function pageControl(_contents: WebContents): PageControl {
  throw new Error("pageControl is not built yet");
}

export const webContents = {
  fromId(_id: number): WebContents | undefined {
    return undefined;
  },
  fromFrame(_frame: WebFrameMain): WebContents | undefined {
    return undefined;
  },
  getAllWebContents(): WebContents[] {
    return [];
  },
  getFocusedWebContents(): WebContents | null {
    return null;
  },
};
