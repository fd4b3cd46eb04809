import { join } from "node:path";
import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Input,
  NativeTheme,
  Rectangle,
  Size,
} from "electron";
import { runSettings } from "../settings.ts";
import type { Session } from "./session.ts";
import type { WebContents } from "./webContents.ts";

/**
 * What the engine asks the shell for and tells it. The shell connects itself once, when it is loaded;
 * without a shell the defaults below serve tests of the engine alone.
 */
export interface Application {
  /** What `app.commandLine` collected, as "--name" or "--name=value". */
  browserSwitches(): readonly string[];
  /** The directory of the default session; partitions lie beneath it (`app.getPath("sessionData")`). */
  sessionDataPath(): string;
  /** `app.userAgentFallback`, or "" for the browser's own. */
  userAgent(): string;
  /** The display on which most of these bounds lie. */
  getDisplay(bounds: Rectangle): { readonly size: Size; readonly scaleFactor: number };
  /** What pages see of the person's taste; refresh them when it changes. */
  getTheme(): Theme;
  /** A key was pressed in a page that did not veto it; true when the menu has taken it. */
  pressAccelerator(contents: WebContents, input: Input): boolean;
  /** A page's own `alert`, `confirm` or `prompt`: it stands still until the box is answered. */
  showPageDialog(contents: WebContents, dialog: PageDialog): Promise<PageDialogAnswer>;
  /** A page leads to an address that the operating system has to open, and was allowed to. */
  openExternal(url: string): void;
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

export type Theme = Pick<
  NativeTheme,
  "shouldUseDarkColors" | "shouldUseHighContrastColors" | "inForcedColorsMode" | "prefersReducedTransparency"
>;

export interface PageDialog {
  readonly type: "alert" | "confirm" | "prompt";
  readonly message: string;
  readonly defaultText: string;
}

export interface PageDialogAnswer {
  readonly accept: boolean;
  readonly promptText?: string;
}

let application: Application = {
  browserSwitches: () => [],
  sessionDataPath: () => join(runSettings().appData, "engine"),
  userAgent: () => "",
  getDisplay: () => ({ size: { width: 1920, height: 1080 }, scaleFactor: 1 }),
  getTheme: () => ({
    shouldUseDarkColors: false,
    shouldUseHighContrastColors: false,
    inForcedColorsMode: false,
    prefersReducedTransparency: false,
  }),
  pressAccelerator: () => false,
  showPageDialog: async (_contents, { type }) => ({ accept: type === "alert" }),
  openExternal() {},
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
