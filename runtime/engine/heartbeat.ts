import { emitSafely } from "../shell/shellEvents.ts";
import type { Page } from "./chromiumPage.ts";

/** Generous, because a busy machine is no hanging page. Tests of hanging pages need not wait that long. */
export const heartbeat = { interval: 1000, patience: 5000 };

/** Asks a page's process for a sign of life, and raises 'unresponsive' and 'responsive'. Returns its end. */
export function watchHeartbeat(page: Page): () => void {
  let isHanging = false;
  let waiting: NodeJS.Timeout | undefined;
  // A crashed page answers when it has been reloaded; an open box of the page holds it up rightly; and the browser
  // passes no question on while it waits for the next document.
  const isExcused = () => page.isCrashed || page.dialogs.isOpen || page.navigation.isAwaitingDocument;

  const beat = setInterval(() => {
    if (waiting || isExcused()) return;
    waiting = setTimeout(() => {
      if (isExcused()) {
        waiting?.refresh();
        return;
      }
      isHanging = true;
      emitSafely(page.contents, "unresponsive");
    }, heartbeat.patience);
    const answered = () => {
      clearTimeout(waiting);
      waiting = undefined;
      if (isHanging && !page.isClosed) emitSafely(page.contents, "responsive");
      isHanging = false;
    };
    page.devtools.send("Runtime.evaluate", { expression: "0" }).then(answered, answered);
  }, heartbeat.interval);
  beat.unref();

  return () => {
    clearInterval(beat);
    clearTimeout(waiting);
  };
}
