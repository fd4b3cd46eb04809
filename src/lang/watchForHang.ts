import { listenTo } from "./listenTo.ts";
import { combineUndos, type Undo } from "./undo.shared.ts";

const ENDS_OF_HANG = ["responsive", "render-process-gone", "did-navigate"];

/**
 * Calls `onHung` when a page has been unresponsive for `graceMs`. `source` is its `WebContents` or its window. Electron
 * may emit 'unresponsive' several times for one hang.
 */
export function watchForHang(source: NodeJS.EventEmitter, graceMs: number, onHung: () => void): Undo {
  let unresponsiveTimer: NodeJS.Timeout | undefined;
  const stopTimer = () => {
    clearTimeout(unresponsiveTimer);
    unresponsiveTimer = undefined;
  };
  const events = listenTo(source);
  events.on("unresponsive", () => {
    unresponsiveTimer ??= setTimeout(() => {
      stopTimer();
      onHung();
    }, graceMs).unref();
  });
  for (const event of ENDS_OF_HANG) events.on(event, stopTimer);
  return combineUndos(events.stop, stopTimer);
}
