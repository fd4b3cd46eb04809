import { sleep } from "../../src/lang/time.shared.ts";
import type { Page } from "../engine/chromiumPage.ts";
import { pageControl, webContents } from "../engine/webContents.ts";
import type { Desktop, Viewer } from "./desktop.shared.ts";
import { watchPage } from "./pagePictures.ts";

const LOOK_EVERY_MS = 16;
/** A page that hangs is left out. */
const DRAWN_WITHIN_MS = 3000;

interface FollowedPage {
  readonly drawn: Promise<void>;
  stop(): void;
}

/** Keeps a viewer up to date until it is gone. Resolves once it has seen everything. */
export async function watchDesktop(
  viewer: Viewer,
  gone: AbortSignal,
  describe: () => Desktop,
): Promise<void> {
  const pages = new Map<number, FollowedPage>();
  let shown = "";

  async function look(): Promise<void> {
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

  await look();
  if (gone.aborted) return;
  // What goes away while it is being described is not there at the next look.
  const timer = setInterval(() => look().catch(() => {}), LOOK_EVERY_MS).unref();
  gone.addEventListener("abort", () => {
    clearInterval(timer);
    for (const page of pages.values()) page.stop();
    pages.clear();
  });
  const drawn = Promise.all([...pages.values()].map((page) => page.drawn));
  await Promise.race([drawn, sleep(DRAWN_WITHIN_MS)]);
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
