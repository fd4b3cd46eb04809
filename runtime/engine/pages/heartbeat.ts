import { emitSafely } from "../../shell/shellEvents.ts";
import type { Page } from "./chromiumPage.ts";

/** In milliseconds. Generous, so that a busy machine does not look like a hang. Tests can shorten both. */
export const heartbeat = { interval: 1000, timeout: 5000 };

/** Pings the renderer and emits 'unresponsive' and 'responsive'. Returns a function that stops it. */
export function watchHeartbeat(page: Page): () => void {
  let isHanging = false;
  let waiting: NodeJS.Timeout | undefined;
  // No reply is expected from a crashed page until it reloads, from a page blocked by a dialog, or during a
  // navigation, when Chromium holds commands back until the new document commits.
  const cannotReply = () => page.isCrashed || page.dialogs.isOpen || page.navigation.isAwaitingDocument;
  // Chromium's hang monitor ignores these pages.
  const isUnwatched = () => page.hasDebugger || page.appearance.visibilityState === "hidden";

  const beat = setInterval(() => {
    if (waiting || cannotReply()) return;
    waiting = setTimeout(() => {
      if (cannotReply() || isUnwatched()) {
        waiting?.refresh();
        return;
      }
      isHanging = true;
      emitSafely(page.contents, "unresponsive");
    }, heartbeat.timeout);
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
