import type { Page } from "../engine/chromiumPage.ts";
import { getDisplayMatching } from "../shell/displays.ts";
import { readPngSize } from "../shell/png.ts";

/** A coarse picture is followed by a sharp one. */
type Show = (picture: Buffer, isSharp: boolean) => void | Promise<void>;

const AT_REST_AFTER_MS = 120;
const IN_MOTION_FOR_MS = 250;

interface Film {
  readonly watchers: Set<Show>;
  /** The first frame comes at once, also from a page at rest. */
  start(): void;
}

const films = new WeakMap<Page, Film>();

let touchedAt = 0;

/** Somebody uses a page, and wants to see at once what comes of it. */
export function noteTouch(): void {
  touchedAt = performance.now();
}

/** Shows a page now and whenever it changes, until the returned function is called. */
export function watchPage(page: Page, show: Show): () => void {
  const film = films.get(page) ?? createFilm(page);
  films.set(page, film);
  film.watchers.add(show);
  film.start();
  return () => {
    film.watchers.delete(show);
    if (film.watchers.size === 0) page.devtools.tell("Page.stopScreencast");
  };
}

/** For pages that went away meanwhile. */
function ignore(): void {}

/**
 * Frames arrive within milliseconds, but hold one pixel for each point of the page, which is coarse on fine
 * displays and for zoomed pages. There, frames are shown while things move, and a picture once they rest.
 */
function createFilm(page: Page): Film {
  const watchers = new Set<Show>();
  const showAll = (picture: Buffer, isSharp: boolean) =>
    Promise.allSettled([...watchers].map((show) => show(picture, isSharp)));
  let latest = "";
  let changedAt = 0;
  let rest: NodeJS.Timeout | undefined;

  async function sharpen(): Promise<void> {
    const frame = latest;
    const picture = await page.picture();
    if (frame === latest) await showAll(picture, true);
  }

  async function showFrame(frame: string): Promise<void> {
    if (frame === latest) return;
    const picture = Buffer.from(frame, "base64");
    const { ratio, width } = measure(page);
    if (ratio === 1) {
      latest = frame;
      await showAll(picture, true);
      return;
    }
    // While a picture is taken, a frame of its size comes between two coarse ones.
    if (Math.abs(readPngSize(picture).width - width) <= 1) return;
    latest = frame;
    const isMoving = performance.now() - Math.max(changedAt, touchedAt) < IN_MOTION_FOR_MS;
    changedAt = performance.now();
    clearTimeout(rest);
    rest = setTimeout(() => sharpen().catch(ignore), isMoving ? AT_REST_AFTER_MS : 0);
    if (isMoving) await showAll(picture, false);
  }

  const ready = page.isReady.then(async ({ devtools }) => {
    devtools.on("Page.screencastFrame", async ({ data, sessionId }) => {
      if (!page.isClosed) await showFrame(data);
      // The browser sends the next one after the answer: nobody gets more than they can draw.
      devtools.tell("Page.screencastFrameAck", { sessionId });
    });
    // Views lie over each other; their own colour is drawn below their picture.
    const transparent = { color: { r: 0, g: 0, b: 0, a: 0 } };
    await devtools.send("Emulation.setDefaultBackgroundColorOverride", transparent);
    // What is on the screen until the next one was drawn before.
    await page.picture();
  });

  return {
    watchers,
    start() {
      ready.then(() => {
        latest = "";
        page.devtools.tell("Page.stopScreencast");
        page.devtools.tell("Page.startScreencast", { format: "png" });
      }, ignore);
    },
  };
}

/** Pixels for each point of the page, and in its whole width. */
function measure({ host, contents }: Page): { ratio: number; width: number } {
  const bounds = host.getScreenBounds();
  const { scaleFactor } = getDisplayMatching(bounds);
  return { ratio: scaleFactor * contents.zoomFactor, width: bounds.width * scaleFactor };
}
