import { sleep } from "../../src/lang/time.shared.ts";
import type { Page } from "../engine/pages/chromiumPage.ts";
import { readPngSize } from "../shell/images/png.ts";
import { getDisplayMatching } from "../shell/windows/displays.ts";

/** Receives a PNG of the page. A low-resolution one (`isSharp` false) is followed by a sharp one. */
type FrameListener = (picture: Buffer, isSharp: boolean) => void | Promise<void>;

const IDLE_AFTER_MS = 250;
const IN_MOTION_FOR_MS = 250;

interface Screencast {
  readonly watchers: Set<FrameListener>;
  /** Sends every watcher a picture of the page's present state. */
  start(): void;
}

/** A hung page never draws again. */
const REPAINT_TIMEOUT_MS = 500;
const NEXT_FRAME = {
  expression: "new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))",
  awaitPromise: true,
};

const screencasts = new WeakMap<Page, Screencast>();

let lastInputAt = 0;

/** Records user input, so that the frames that follow it are shown without waiting for a screenshot. */
export function recordInput(): void {
  lastInputAt = performance.now();
}

/** Calls `show` with an image of the page now and on every change. Returns a function that stops it. */
export function watchPage(page: Page, show: FrameListener): () => void {
  const screencast = screencasts.get(page) ?? createScreencast(page);
  screencasts.set(page, screencast);
  screencast.watchers.add(show);
  screencast.start();
  return () => {
    screencast.watchers.delete(show);
    if (screencast.watchers.size === 0) page.devtools.sendAndForget("Page.stopScreencast");
  };
}

/** Ignores errors from pages that have closed in the meantime. */
function ignore(): void {}

/**
 * Screencast frames arrive within milliseconds but have one pixel per CSS pixel, which looks blurry on
 * high-DPI displays and in zoomed pages. Their translucent pixels are too dark, which shows if the window
 * has a material. In those cases, a full-resolution screenshot follows once the page is idle. A small change,
 * such as a blinking caret, is only shown by the screenshot, because the page would flicker.
 */
function createScreencast(page: Page): Screencast {
  const watchers = new Set<FrameListener>();
  const showAll = (picture: Buffer, isSharp: boolean) =>
    Promise.allSettled([...watchers].map((show) => show(picture, isSharp)));
  let latest = "";
  let lastShown = "";
  let changedAt = 0;
  let idleTimer: NodeJS.Timeout | undefined;
  let sharpening: Promise<void> | undefined;

  /** Takes one screenshot at a time, until the latest is not older than the last frame. */
  async function sharpen(): Promise<void> {
    let frame: string;
    do {
      frame = latest;
      const before = lastShown;
      const picture = await page.picture();
      if (before === lastShown) await showAll(picture, true);
    } while (frame !== latest && watchers.size > 0);
  }

  /** Chromium drops frames while earlier ones are unacknowledged, so ask for the page's present state. */
  async function finish(isExact: boolean): Promise<void> {
    if (!isExact) {
      sharpening ??= sharpen().finally(() => {
        sharpening = undefined;
      });
      await sharpening;
    }
    if (watchers.size > 0) requestFrame();
  }

  async function showFrame(frame: string): Promise<void> {
    if (frame === latest) return;
    const picture = Buffer.from(frame, "base64");
    const { ratio, width } = measure(page);
    // Taking a screenshot causes an extra full-resolution frame between two low-resolution ones. Skip it.
    if (ratio !== 1 && Math.abs(readPngSize(picture).width - width) <= 1) return;
    const isExact = ratio === 1 && !page.host.isTranslucent?.();
    const isLargeChange = Math.abs(frame.length - latest.length) > frame.length / 100;
    const isMoving =
      isLargeChange || sharpening || performance.now() - Math.max(changedAt, lastInputAt) < IN_MOTION_FOR_MS;
    latest = frame;
    changedAt = performance.now();
    if (isExact || isMoving) {
      lastShown = frame;
      await showAll(picture, isExact);
    }
    clearTimeout(idleTimer);
    idleTimer = setTimeout(() => finish(isExact).catch(ignore), isExact || isMoving ? IDLE_AFTER_MS : 0);
  }

  /** Restarts the screencast, which makes Chromium send a frame even if the page is idle. */
  function requestFrame(): void {
    page.devtools.sendAndForget("Page.stopScreencast");
    page.devtools.sendAndForget("Page.startScreencast", { format: "png" });
  }

  const ready = page.isReady.then(async ({ devtools }) => {
    devtools.on("Page.screencastFrame", async ({ data, sessionId }) => {
      if (!page.isClosed) await showFrame(data);
      // Acknowledge only after drawing: Chromium waits for this, so slow viewers are not flooded.
      devtools.sendAndForget("Page.screencastFrameAck", { sessionId });
    });
    // Views overlap, so capture with a transparent background. The screen page draws each view's colour.
    const transparent = { color: { r: 0, g: 0, b: 0, a: 0 } };
    await devtools.send("Emulation.setDefaultBackgroundColorOverride", transparent);
    // Wait for a repaint, or the first frame would still have the old background.
    const repainted = devtools.send("Runtime.evaluate", NEXT_FRAME).catch(ignore);
    await Promise.race([repainted, sleep(REPAINT_TIMEOUT_MS)]);
  });

  return {
    watchers,
    start() {
      ready.then(() => {
        latest = "";
        requestFrame();
      }, ignore);
    },
  };
}

/** Returns the device pixels per CSS pixel and the page's width in device pixels. */
function measure({ host, contents }: Page): { ratio: number; width: number } {
  const bounds = host.getScreenBounds();
  const { scaleFactor } = getDisplayMatching(bounds);
  return { ratio: scaleFactor * contents.zoomFactor, width: bounds.width * scaleFactor };
}
