import { WebContents } from "../../engine/pages/webContents.ts";
import { Session } from "../../engine/session/session.ts";
import { runSettings } from "../../settings.ts";
import { appEvents } from "../application/appEvents.ts";
import { applicationControls } from "../application/applicationControls.ts";
import { grantForeground } from "../application/applicationVisibility.ts";
import { emitVetoable } from "../shellEvents.ts";
import { BaseWindow } from "../windows/baseWindow.ts";
import { screen } from "../windows/displays.ts";
import { getMaximizedBounds } from "../windows/frameMetrics.ts";
import { type NativeWindow, nativeWindow } from "../windows/nativeWindow.ts";
import { openSystemSettings } from "./systemSettings.ts";
import { systemShellControls } from "./systemShell.ts";

/*
 * The user's default browser: one window with one tab. It is drawn on the screen page like the application's
 * windows, but the application can find neither the window, nor its page, nor its session.
 */

const SIZE = { width: 640, height: 720 };

let session: Session | undefined;
let shownWindow: NativeWindow | undefined;
const linksToApplication: string[] = [];

const isWebUrl = (url: string) => /^https?:/i.test(url);

/** Delivers a link as the OS does to a running application that handles its scheme. */
function openInApplication(url: string): void {
  if (/^(mailto|tel):/i.test(url)) return;
  linksToApplication.push(url);
  if (process.platform === "darwin") {
    applicationControls.openUrl(url);
    return;
  }
  const { packaged, appPath } = runSettings();
  const argv = [process.execPath, ...(packaged ? [] : [appPath]), url];
  grantForeground();
  emitVetoable(appEvents, "second-instance", argv, process.cwd(), null);
}

function createSession(): Session {
  const created = new Session("system-browser");
  created.setPermissionRequestHandler((_contents, permission, answer, details) => {
    // Granting "openExternal" would pass the link to `shell.openExternal`, as if the application had.
    if (permission === "openExternal" && "externalURL" in details) openInApplication(details.externalURL!);
    answer(false);
  });
  return created;
}

function createWindow(): { window: NativeWindow; contents: WebContents } {
  const handle = new BaseWindow({ ...SIZE, title: "Browser", show: false });
  handle.removeMenu();
  const window = nativeWindow(handle);
  window.isForeign = true;
  const space = getMaximizedBounds(window.looks, screen.getPrimaryDisplay().workArea);
  const height = Math.min(SIZE.height, space.height);
  window.setBounds({ y: space.y + Math.round((space.height - height) / 2), height });
  session ??= createSession();
  const host = window.root!;
  const contents = new WebContents({ host, isForeign: true, webPreferences: { session: session as never } });
  host.contents = contents;
  host.backgroundColor = "#FFFFFFFF";

  const showTitle = () => {
    window.looks.title = `${contents.getTitle()} – ${URL.parse(contents.getURL())?.host} – Browser`;
  };
  contents.on("did-navigate", showTitle).on("page-title-updated", showTitle);
  contents.once("destroyed", () => {
    host.contents = undefined;
    window.destroy();
  });
  contents.setWindowOpenHandler(({ url }) => {
    setImmediate(() => !contents.isDestroyed() && void contents.loadURL(url));
    return { action: "deny" };
  });
  return { window, contents };
}

/** Shows a URL in the browser. Resolves to the id of its page once the load has ended, in whatever way. */
async function open(url: string): Promise<number> {
  // A new page each time: one that has followed a link to an application can stop taking keys.
  const { window, contents } = createWindow();
  const { id } = contents;
  window.show();
  shownWindow?.destroy();
  shownWindow = window;
  await contents.loadURL(url).catch(() => {});
  return id;
}

export const systemBrowserControls = {
  open,
  close: () => shownWindow?.destroy(),
  /** Shows every web URL and system setting that the application opens from now on. Otherwise they are only recorded. */
  makeDefault: () =>
    systemShellControls.setBrowser((url) => (isWebUrl(url) ? open(url) : openSystemSettings(url))),
  /** Lists the links with which pages in the browser have called the application. */
  readLinksToApplication: (): readonly string[] => linksToApplication,
};
