import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrowserWindow, BrowserWindowConstructorOptions } from "electron";
import { DEFAULT_SETTINGS, type RuntimeSettings } from "../settings.ts";
import type { Session } from "./session.ts";
import type { WebContents } from "./webContents.ts";

/**
 * What the engine asks the shell for and tells it. The shell connects itself once, when it is loaded;
 * without a shell the defaults below serve tests of the engine alone.
 */
export interface Application {
  readonly settings: Pick<RuntimeSettings, "network" | "languages" | "platform">;
  /** What `app.commandLine` collected, as "--name" or "--name=value". */
  browserSwitches(): readonly string[];
  /** The directory of the default session; partitions lie beneath it (`app.getPath("sessionData")`). */
  sessionDataPath(): string;
  /** `app.userAgentFallback` as the application set it, or "" for the engine's own. */
  userAgent(): string;
  /** Raises 'web-contents-created' within the call. */
  webContentsCreated(contents: WebContents): void;
  /** Raises 'session-created' within the call. */
  sessionCreated(session: Session): void;
  /**
   * A window for a page that another page opened. The options hold a `webContents` beside the declared
   * ones: the window's constructor hands it to `createWebContents` as `opened`.
   */
  createWindow(options: BrowserWindowConstructorOptions): BrowserWindow;
}

let temporaryPath: string | undefined;

let application: Application = {
  settings: DEFAULT_SETTINGS,
  browserSwitches: () => [],
  sessionDataPath() {
    temporaryPath ??= mkdtempSync(join(tmpdir(), "zorbel-engine-"));
    return temporaryPath;
  },
  userAgent: () => "",
  webContentsCreated() {},
  sessionCreated() {},
  createWindow() {
    throw new Error("No shell is connected that could create a window");
  },
};

export function connectApplication(connected: Partial<Application>): void {
  application = { ...application, ...connected };
}

export function getApplication(): Application {
  return application;
}
