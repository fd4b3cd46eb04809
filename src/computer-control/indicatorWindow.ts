import { type BrowserWindow, screen } from "electron";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../ipc/pageSecurity.ts";
import { listenTo } from "../lang/listenTo.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { createFloatingBrowserWindow } from "../rootWindow/floatingWindow/floatingAppearance.ts";
import { buildIndicatorPage, INDICATOR_BACKGROUND, STOP_URL } from "./indicatorPage.ts";

const logger = createLogger("computer-control/indicator");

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
  let barWidth = LAYOUT_WIDTH;

  function position(): void {
    if (!current || current.isDestroyed()) return;
    const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
    const width = Math.min(barWidth, workArea.width - 2 * SCREEN_INSET);
    const x = Math.round(workArea.x + (workArea.width - width) / 2);
    current.setBounds({ x, y: workArea.y + INDICATOR_TOP_MARGIN, width, height: INDICATOR_HEIGHT });
  }

  async function loadAndShow(window: BrowserWindow): Promise<void> {
    const isCurrent = () => current === window && !window.isDestroyed();
    await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(buildIndicatorPage())}`);
    if (!isCurrent()) return;
    const measured = await window.webContents.executeJavaScript(
      'Math.ceil(document.getElementById("bar").getBoundingClientRect().width)',
    );
    if (!isCurrent()) return;
    if (Number.isFinite(measured)) barWidth = Math.max(MIN_INDICATOR_WIDTH, measured);
    position();
    window.showInactive();
  }

  return {
    show(): void {
      if (current && !current.isDestroyed()) return;
      barWidth = LAYOUT_WIDTH;
      const window = createWindow();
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

      position();
      displays.on("display-removed", position);
      displays.on("display-metrics-changed", position);
      loadAndShow(window).catch((error) => {
        if (current === window) logger.warn("Failed to show the computer-control indicator", error);
        stopIfCurrent();
      });
    },

    hide(): void {
      const window = current;
      // Forgotten first, so that its closing does not count as a stop.
      current = undefined;
      displays.stop();
      if (window && !window.isDestroyed()) window.destroy();
    },

    async runWithClickThrough<Result>(run: () => Promise<Result>): Promise<Result> {
      const window = current;
      const ignoreMouse = (isIgnored: boolean) => {
        if (window && !window.isDestroyed()) window.setIgnoreMouseEvents(isIgnored);
      };
      ignoreMouse(true);
      try {
        return await run();
      } finally {
        ignoreMouse(false);
      }
    },
  };
}

function createWindow(): BrowserWindow {
  return createFloatingBrowserWindow({
    width: LAYOUT_WIDTH,
    height: INDICATOR_HEIGHT,
    opaqueColor: INDICATOR_BACKGROUND,
    focusable: false,
    webPreferences: createHardenedWebPreferences({ autoplayPolicy: "user-gesture-required" }),
  });
}
