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
import type { SourcePicture } from "./inPage/worldSettings.ts";
import type { WebContents } from "./pages/webContents.ts";
import type { Session } from "./session/session.ts";

/**
 * The calls that engine/ makes into shell/, registered once with `connectApplication`. The defaults below let
 * engine tests run without a shell.
 */
export interface Application {
  /** The switches added through `app.commandLine`, as "--name" or "--name=value". */
  browserSwitches(): readonly string[];
  /** The default session's directory, which also contains the partitions (`app.getPath("sessionData")`). */
  sessionDataPath(): string;
  /** `app.userAgentFallback`, or "" to use Chromium's default. */
  userAgent(): string;
  /** Returns the display that overlaps `bounds` the most. */
  getDisplay(bounds: Rectangle): { readonly size: Size; readonly scaleFactor: number };
  /** Returns the theme for pages' media queries. The shell must refresh the pages when it changes. */
  getTheme(): Theme;
  /** True if an enabled menu item has this key as its accelerator. */
  hasAccelerator(contents: WebContents, input: Input): boolean;
  /** Called for a key press that neither the application nor the page prevented. True if the menu took it. */
  pressAccelerator(contents: WebContents, input: Input): boolean;
  /** Shows a page's `alert` or `confirm`. The page is blocked until the promise resolves. */
  showPageDialog(contents: WebContents, dialog: PageDialog): Promise<PageDialogAnswer>;
  /**
   * Shows the save dialog of a download, over the window of `contents`. Resolves to undefined if the user or
   * `signal` cancels it.
   */
  chooseSavePath(
    contents: WebContents | undefined,
    dialog: SaveDialog,
    signal: AbortSignal,
  ): Promise<string | undefined>;
  /** Draws a screen or window. Resolves to null if it no longer exists. */
  drawCaptureSource(id: string): Promise<SourcePicture | null>;
  /** Opens a URL in the OS, after the page was granted the "openExternal" permission. */
  openExternal(url: string): void;
  /** Emits 'web-contents-created' synchronously. */
  webContentsCreated(contents: WebContents): void;
  /** Emits 'session-created' synchronously. */
  sessionCreated(session: Session): void;
  /**
   * Creates the window for a popup. `options` has an undeclared `webContents` property, which the window's
   * constructor passes to `createWebContents` as `opened`.
   */
  createWindow(options: BrowserWindowConstructorOptions): BrowserWindow;
}

export interface SaveDialog {
  readonly title: string;
  /** Offered in the Downloads folder unless `defaultPath` is set. */
  readonly fileName: string;
  readonly defaultPath: string | undefined;
}

type Theme = Pick<
  NativeTheme,
  "shouldUseDarkColors" | "shouldUseHighContrastColors" | "inForcedColorsMode" | "prefersReducedTransparency"
>;

export interface PageDialog {
  readonly type: "alert" | "confirm";
  readonly message: string;
  /** Offers the user to suppress the page's further dialogs. */
  readonly checkboxLabel: string | undefined;
}

export interface PageDialogAnswer {
  readonly accept: boolean;
  readonly checkboxChecked?: boolean;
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
  hasAccelerator: () => false,
  pressAccelerator: () => false,
  showPageDialog: async (_contents, { type }) => ({ accept: type === "alert" }),
  chooseSavePath: async () => undefined,
  drawCaptureSource: async () => null,
  openExternal() {},
  webContentsCreated() {},
  sessionCreated() {},
  createWindow() {
    throw new Error("Cannot create a window: no shell is connected");
  },
};

export function connectApplication(connected: Partial<Application>): void {
  application = { ...application, ...connected };
}

export function getApplication(): Application {
  return application;
}
