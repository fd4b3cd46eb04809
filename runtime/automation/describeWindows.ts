/*
 * Turns the shell's window descriptions into the plain data that the screen page draws. Each
 * window is combined with its menu bar and with the title and crash state of its pages, which are
 * looked up by id at the time of the call. The result is a snapshot, so a later change only shows
 * in a new call.
 */
import { webContents } from "../engine/pages/webContents.ts";
import { menuControls } from "../shell/menus/menuControls.ts";
import { hasMenuBar } from "../shell/windows/frameMetrics.ts";
import {
  getGroundColor,
  type PageDescription,
  toCssColor,
  type WindowDescription,
  windowControls,
} from "../shell/windows/windowControls.ts";
import type { ShownPage, ShownWindow } from "./desktop.shared.ts";

const TRAFFIC_LIGHTS = { x: 12, y: 12 };
const CAPTION_HEIGHT = 32;

/** Describes the visible and minimised windows for the screen page, bottom to top. */
export function describeWindows(): ShownWindow[] {
  // A minimised window is kept even if it is not visible, and its `state` tells the two cases
  // apart.
  return windowControls
    .list()
    .filter(({ visible, state }) => visible || state === "minimized")
    .map(describeWindow);
}

function describeWindow({ id, content, state, focused, looks, pages }: WindowDescription): ShownWindow {
  return {
    id,
    content,
    state,
    focused,
    title: looks.title,
    listed: !looks.skipTaskbar,
    frame: !looks.frame ? "none" : looks.titleBarStyle === "default" ? "full" : "buttons",
    buttonsAt: readButtonPosition(looks),
    buttonColors: typeof looks.titleBarOverlay === "object" ? looks.titleBarOverlay : {},
    transparent: looks.transparent,
    coversPanel: looks.alwaysOnTopLevel === "screen-saver",
    ignoresMouse: looks.ignoresMouseEvents,
    shape: looks.shape,
    backgroundColor: getGroundColor(looks),
    resizable: looks.resizable,
    movable: looks.movable,
    minimizable: looks.minimizable,
    maximizable: looks.maximizable,
    closable: looks.closable,
    menuBar: hasMenuBar(looks) ? menuControls.read({ window: id }) : [],
    progress: looks.progress,
    thumbarButtons: looks.thumbarButtons,
    pages: pages.map(describePage),
  };
}

function describePage({ id, area, backgroundColor, borderRadius }: PageDescription): ShownPage {
  const contents = webContents.fromId(id)!;
  const [title, crashed] = [contents.getTitle(), contents.isCrashed()];
  return { id, title, crashed, area, borderRadius, backgroundColor: toCssColor(backgroundColor) };
}

/**
 * Returns undefined if no buttons are overlaid on the page. The order of the checks matters: macOS
 * is handled before `titleBarOverlay`, so there a hidden title bar has buttons even without an
 * overlay.
 */
function readButtonPosition(looks: WindowDescription["looks"]): ShownWindow["buttonsAt"] {
  const { titleBarStyle, trafficLightPosition, titleBarOverlay } = looks;
  if (titleBarStyle === "default") return undefined;
  if (process.platform === "darwin") return trafficLightPosition ?? TRAFFIC_LIGHTS;
  if (!titleBarOverlay) return undefined;
  // An overlay of `true`, or one whose height is missing or 0, gets 32.
  return { x: 0, y: 0, height: (titleBarOverlay !== true && titleBarOverlay.height) || CAPTION_HEIGHT };
}
