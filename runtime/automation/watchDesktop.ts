import { sleep } from "../../src/lang/time.shared.ts";
import type { Page } from "../engine/pages/chromiumPage.ts";
import { pageControl, webContents } from "../engine/pages/webContents.ts";
import type { Desktop, Viewer } from "./desktop.shared.ts";
import { watchPage } from "./pagePictures.ts";

const POLL_INTERVAL_MS = 16;
/** How long to wait for the first frames. A hung page never sends one. */
const FIRST_DRAW_TIMEOUT_MS = 3000;

interface FollowedPage {
  readonly drawn: Promise<void>;
  stop(): void;
}

/** Keeps a viewer updated until `disconnected` aborts. Resolves once every page has been drawn. */
export async function watchDesktop(
  viewer: Viewer,
  disconnected: AbortSignal,
  describe: () => Desktop,
): Promise<void> {
  const pages = new Map<number, FollowedPage>();
  let shown = "";

  async function poll(): Promise<void> {
    const desktop = describe();
    const description = JSON.stringify(desktop);
    if (description === shown) return;
    shown = description;
    await viewer.showDesktop(desktop);
    followPages(desktop);
  }

  function followPages({ windows }: Desktop): void {
    const shownPages = new Map(
      windows
        .filter((window) => window.state !== "minimized")
        .flatMap(({ id, pages }) => pages.filter((page) => !page.crashed).map((page) => [page.id, id])),
    );
    for (const [id, page] of pages) {
      if (shownPages.has(id)) continue;
      page.stop();
      pages.delete(id);
    }
    for (const [id, window] of shownPages) {
      const show = (picture: Buffer) => viewer.showPicture(window, id, picture);
      if (!pages.has(id)) pages.set(id, followPage(id, show));
    }
  }

  await poll();
  if (disconnected.aborted) return;
  // Ignore errors: a window or page can close during a poll, and the next poll no longer includes it.
  const timer = setInterval(() => poll().catch(() => {}), POLL_INTERVAL_MS).unref();
  disconnected.addEventListener("abort", () => {
    clearInterval(timer);
    for (const page of pages.values()) page.stop();
    pages.clear();
  });
  const drawn = Promise.all([...pages.values()].map((page) => page.drawn));
  await Promise.race([drawn, sleep(FIRST_DRAW_TIMEOUT_MS)]);
}

function followPage(id: number, show: (picture: Buffer) => void | Promise<void>): FollowedPage {
  const { promise: drawn, resolve } = Promise.withResolvers<void>();
  const page = pageControl(webContents.fromId(id)!) as Page;
  const stop = watchPage(page, async (picture, isSharp) => {
    await show(picture);
    if (isSharp) resolve();
  });
  return { drawn, stop };
}
