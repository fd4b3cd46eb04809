/*
 * Shows and hides the floating bar and turns whatever could take it from the user's sight into a
 * stop. Showing creates a window, loads the page into it, measures the bar, fits the window to it
 * and only then floats it. The variable `current` ties this together: handlers and pending loads
 * act only while their window is still the current one, so a window that was hidden on purpose can
 * no longer cause a stop.
 */
import { type BrowserWindow, screen } from "electron";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../ipc/pageSecurity.ts";
import { listenTo } from "../lang/listenTo.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { showFloating } from "../rootWindow/floatingWindow/floatAbove.ts";
import { createFloatingBrowserWindow } from "../rootWindow/floatingWindow/floatingAppearance.ts";
import { placeWindow } from "../rootWindow/placeWindow.ts";
import { buildIndicatorPage, INDICATOR_BACKGROUND, STOP_URL } from "./indicatorPage.ts";

const logger = createLogger("computer-control/indicator");

/**
 * Wide enough to lay the bar out before its real width is known; the window then shrinks to the
 * measured width.
 */
const LAYOUT_WIDTH = 720;
const MIN_INDICATOR_WIDTH = 240;
const SCREEN_INSET = 16;
const INDICATOR_HEIGHT = 40;
const INDICATOR_TOP_MARGIN = 8;

/**
 * The bar above all windows while the agent is in control. `stop` is called for its Stop link, and whenever
 * the user might no longer see the bar.
 */
export function createIndicator(stop: () => void) {
  const displays = listenTo(screen);
  let current: BrowserWindow | undefined;
  let indicatorWidth = LAYOUT_WIDTH;

  // Centres the bar on the display that holds the cursor. In a work area 1440 wide starting at 0,
  // a 300 wide bar gets x = 570; in one 640 wide, a width of 720 is cut to 608, at x = 16.
  function positionIndicator(): void {
    if (!current || current.isDestroyed()) return;
    const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
    const width = Math.min(indicatorWidth, workArea.width - 2 * SCREEN_INSET);
    const x = Math.round(workArea.x + (workArea.width - width) / 2);
    placeWindow(current, { x, y: workArea.y + INDICATOR_TOP_MARGIN, width, height: INDICATOR_HEIGHT });
  }

  async function loadAndShow(window: BrowserWindow): Promise<void> {
    // Asked again after each await, since the bar may have been hidden or replaced in the
    // meantime.
    const isCurrent = () => current === window && !window.isDestroyed();
    await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(buildIndicatorPage())}`);
    if (!isCurrent()) return;
    const measured = await window.webContents.executeJavaScript(
      'Math.ceil(document.getElementById("bar").getBoundingClientRect().width)',
    );
    if (!isCurrent()) return;
    // A result that is not a finite number leaves the layout width in place.
    if (Number.isFinite(measured)) indicatorWidth = Math.max(MIN_INDICATOR_WIDTH, measured);
    positionIndicator();
    showFloating(window);
  }

  return {
    showComputerControlIndicator(): void {
      if (current && !current.isDestroyed()) return;
      indicatorWidth = LAYOUT_WIDTH;
      const window = createWindow();
      // Set before positionIndicator and loadAndShow, which both do nothing for a window that is
      // not current.
      current = window;
      const stopIfCurrent = () => {
        if (current === window) stop();
      };
      restrictWindowNavigation(window.webContents, () => false);
      // 'will-navigate' is not emitted once 'will-frame-navigate' has been prevented.
      window.webContents.on("will-frame-navigate", ({ url }) => url === STOP_URL && stopIfCurrent());
      window.webContents.once("render-process-gone", stopIfCurrent);
      window.once("unresponsive", stopIfCurrent);
      window.once("closed", stopIfCurrent);

      positionIndicator();
      displays.on("display-removed", positionIndicator);
      displays.on("display-metrics-changed", positionIndicator);
      // A bar that cannot be shown ends control, as the user would have no Stop link. If it was
      // hidden while loading, the rejection is dropped silently.
      loadAndShow(window).catch((error) => {
        if (current === window) logger.warn("Failed to show the computer-control indicator", error);
        stopIfCurrent();
      });
    },

    hideComputerControlIndicator(): void {
      const window = current;
      // Forgotten first, so that its closing does not count as a stop.
      current = undefined;
      displays.stop();
      if (window && !window.isDestroyed()) window.destroy();
    },

    /** The bar may be closed while `run` is running. */
    async runWithIndicatorClickThrough<Result>(run: () => Promise<Result>): Promise<Result> {
      // Kept for the whole run, so that the finally block restores this same window even if
      // another has become current.
      const window = current;
      const setClickThrough = (isClickThrough: boolean) => {
        if (window && !window.isDestroyed()) window.setIgnoreMouseEvents(isClickThrough);
      };
      // While the command runs, clicks on the bar go to what lies below it, so the Stop link
      // cannot be clicked until this is undone.
      setClickThrough(true);
      try {
        return await run();
      } finally {
        setClickThrough(false);
      }
    },
  };
}

/**
 * Not focusable, so that keyboard input stays with the application the agent is using.
 */
function createWindow(): BrowserWindow {
  return createFloatingBrowserWindow({
    width: LAYOUT_WIDTH,
    height: INDICATOR_HEIGHT,
    opaqueColor: INDICATOR_BACKGROUND,
    focusable: false,
    webPreferences: createHardenedWebPreferences({ autoplayPolicy: "user-gesture-required" }),
  });
}
