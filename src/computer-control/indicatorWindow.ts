import { type BrowserWindow, screen } from "electron";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../ipc/pageSecurity.ts";
import { listenTo } from "../lang/listenTo.ts";
import { sleep } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { supportsPillCaptureExclusion } from "../platform/captureSupport.shared.ts";
import { showFloating } from "../rootWindow/floatingWindow/floatAbove.ts";
import { createFloatingBrowserWindow } from "../rootWindow/floatingWindow/floatingAppearance.ts";
import { placeWindow } from "../rootWindow/placeWindow.ts";
import { buildIndicatorPage, INDICATOR_BACKGROUND, STOP_URL } from "./indicatorPage.ts";

const logger = createLogger("computer-control/indicator");

const LAYOUT_WIDTH = 720;
const MIN_INDICATOR_WIDTH = 240;
const SCREEN_INSET = 16;
const INDICATOR_HEIGHT = 40;
const INDICATOR_TOP_MARGIN = 8;
/** How long the OS may take until the bar is gone from the screen. */
const REPAINT_MS = 100;

/**
 * The bar above all windows while the agent is in control. `stop` is called for its Stop link, and whenever
 * the user might no longer see the bar.
 */
export function createIndicator(stop: () => void) {
  const displays = listenTo(screen);
  let current: BrowserWindow | undefined;
  let indicatorWidth = LAYOUT_WIDTH;

  function positionIndicator(): void {
    if (!current || current.isDestroyed()) return;
    const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
    const width = Math.min(indicatorWidth, workArea.width - 2 * SCREEN_INSET);
    const x = Math.round(workArea.x + (workArea.width - width) / 2);
    placeWindow(current, { x, y: workArea.y + INDICATOR_TOP_MARGIN, width, height: INDICATOR_HEIGHT });
  }

  async function loadAndShow(window: BrowserWindow): Promise<void> {
    const isCurrent = () => current === window && !window.isDestroyed();
    await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(buildIndicatorPage())}`);
    if (!isCurrent()) return;
    const measured = await window.webContents.executeJavaScript(
      'Math.ceil(document.getElementById("bar").getBoundingClientRect().width)',
    );
    if (!isCurrent()) return;
    if (Number.isFinite(measured)) indicatorWidth = Math.max(MIN_INDICATOR_WIDTH, measured);
    positionIndicator();
    showFloating(window);
  }

  /** Changes the bar while `run` is running. The bar may be closed in the meantime. */
  async function runWhile<Result>(
    change: (window: BrowserWindow, isRunning: boolean) => void,
    run: () => Promise<Result>,
  ): Promise<Result> {
    const window = current;
    const changeIfOpen = (isRunning: boolean) => {
      if (window && !window.isDestroyed()) change(window, isRunning);
    };
    changeIfOpen(true);
    try {
      return await run();
    } finally {
      changeIfOpen(false);
    }
  }

  return {
    showComputerControlIndicator(): void {
      if (current && !current.isDestroyed()) return;
      indicatorWidth = LAYOUT_WIDTH;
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

      positionIndicator();
      displays.on("display-removed", positionIndicator);
      displays.on("display-metrics-changed", positionIndicator);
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

    runWithIndicatorClickThrough: <Result>(run: () => Promise<Result>): Promise<Result> =>
      runWhile((window, isRunning) => window.setIgnoreMouseEvents(isRunning), run),

    /** Runs a screen capture without the bar in the picture, also where the OS cannot exclude windows. */
    async runInvisibly<Result>(run: () => Promise<Result>): Promise<Result> {
      if (supportsPillCaptureExclusion(process.platform, process.getSystemVersion())) return run();
      return runWhile(setInvisible, async () => {
        await sleep(REPAINT_MS);
        return run();
      });
    },
  };
}

/** Unlike `hide()`, leaves the window's place among the others alone, and works before it is first shown. */
function setInvisible(window: BrowserWindow, isInvisible: boolean): void {
  // On Linux `setOpacity` does nothing, so only one pixel of the window stays.
  const [width, height] = isInvisible ? [1, 1] : [LAYOUT_WIDTH, INDICATOR_HEIGHT];
  if (process.platform === "linux") window.setShape([{ x: 0, y: 0, width, height }]);
  else window.setOpacity(isInvisible ? 0 : 1);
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
