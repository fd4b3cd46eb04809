import { sleep } from "../../src/lang/time.shared.ts";
import type { WebContents } from "../engine/webContents.ts";
import type { HitTestResult } from "./desktop.shared.ts";

/** An isolated world, so that the hit test does not interfere with the application's scripts. */
const WORLD_ID = 940;
const TIMEOUT_MS = 100;

/**
 * Returns the cursor and drag region at a point of the page, or undefined if the page is crashed, loading or
 * too busy to reply in time.
 */
export async function hitTest(
  contents: WebContents,
  x: number,
  y: number,
): Promise<HitTestResult | undefined> {
  if (contents.isCrashed() || contents.isLoadingMainFrame()) return undefined;
  const result = contents.executeJavaScriptInIsolatedWorld(WORLD_ID, [
    { code: `(${HIT_TEST_SCRIPT})(${x}, ${y})` },
  ]);
  return Promise.race([result as Promise<HitTestResult>, sleep(TIMEOUT_MS).then(() => undefined)]);
}

const HIT_TEST_SCRIPT = /* js */ `(x, y) => {
  let element = document.elementFromPoint(x, y);
  while (element?.shadowRoot?.elementFromPoint(x, y)) {
    const inner = element.shadowRoot.elementFromPoint(x, y);
    if (inner === element) break;
    element = inner;
  }
  if (!element) return { cursor: "default", drags: false };

  let { cursor } = getComputedStyle(element);
  if (cursor === "auto") {
    const range = document.caretRangeFromPoint(x, y);
    const isText = range?.startContainer.nodeType === Node.TEXT_NODE && range.startContainer.parentElement === element;
    const selectable = getComputedStyle(element).userSelect !== "none";
    const isEditable = element.matches("textarea, input:not([type=checkbox], [type=radio], [type=button], [type=submit])");
    cursor = element.closest("a[href]") ? "pointer" : isEditable || (isText && selectable) ? "text" : "default";
  }
  let region = "none";
  for (let part = element; part && region === "none"; part = part.parentElement) {
    region = getComputedStyle(part).getPropertyValue("-webkit-app-region") || "none";
  }
  return region === "drag" ? { cursor: "default", drags: true } : { cursor, drags: false };
}`;
