/*
 * Polls a description of the desktop and passes it to the viewer when its JSON changes, then keeps
 * one picture loop running for each page in a window that is not minimized. The loops run
 * independently of the polling and send a picture only when its bytes differ from the last. The
 * abort signal ends the timer and the loops together.
 */
import { sleep } from "../../src/lang/time.shared.ts";
import { pageControl, webContents } from "../engine/webContents.ts";
import type { Desktop, Viewer } from "./desktop.shared.ts";

const LOOK_EVERY_MS = 16;
/** A page that hangs is left out. */
const DRAWN_WITHIN_MS = 3000;

interface WatchedPage {
  readonly drawn: Promise<void>;
  stop(): void;
}

/** Keeps a viewer up to date until it is gone. Resolves once it has seen everything. */
export async function watchDesktop(
  viewer: Viewer,
  gone: AbortSignal,
  describe: () => Desktop,
): Promise<void> {
  const pages = new Map<number, WatchedPage>();
  let shown = "";

  async function look(): Promise<void> {
    const desktop = describe();
    const description = JSON.stringify(desktop);
    if (description === shown) return;
    // Recorded before the await, so a look that starts while the viewer is still busy does not
    // send the same description again.
    shown = description;
    await viewer.showDesktop(desktop);
    followPages(desktop);
  }

  function followPages({ windows }: Desktop): void {
    const shownPages = new Map(
      windows
        .filter((window) => window.state !== "minimized")
        .flatMap((window) => window.pages.map((page) => [page.id, window.id])),
    );
    for (const [id, page] of pages) {
      if (shownPages.has(id)) continue;
      page.stop();
      pages.delete(id);
    }
    for (const [id, window] of shownPages) {
      if (!pages.has(id))
        pages.set(
          id,
          watchPage(id, (picture) => viewer.showPicture(window, id, picture)),
        );
    }
  }

  await look();
  const timer = setInterval(() => void look().catch(stop), LOOK_EVERY_MS).unref();
  function stop(): void {
    clearInterval(timer);
    for (const page of pages.values()) page.stop();
    pages.clear();
  }
  gone.addEventListener("abort", stop);
  // Covers the pages found by the first look. Pages that appear later are not waited for.
  const drawn = Promise.all([...pages.values()].map((page) => page.drawn));
  await Promise.race([drawn, sleep(DRAWN_WITHIN_MS)]);
}

function watchPage(
  id: number,
  show: (picture: Uint8Array<ArrayBuffer>) => void | Promise<void>,
): WatchedPage {
  const { promise: drawn, resolve } = Promise.withResolvers<void>();
  const contents = webContents.fromId(id)!;
  let watching = true;
  let shown: Buffer | undefined;
  const look = async () => {
    while (watching && !contents.isDestroyed()) {
      const picture = await pageControl(contents).picture();
      // Waiting for the viewer here lets a slow one delay the next picture instead of piling
      // pictures up.
      if (!shown?.equals(picture)) await show(new Uint8Array(picture));
      shown = picture;
      resolve();
      await sleep(30);
    }
  };
  // A failure also settles `drawn`, so a broken page does not hold the caller until the timeout.
  void look().catch(resolve);
  return {
    drawn,
    stop() {
      watching = false;
    },
  };
}
