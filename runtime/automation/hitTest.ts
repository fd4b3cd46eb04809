import { sleep } from "../../src/lang/time.shared.ts";
import { type WebContents, webContents } from "../engine/pages/webContents.ts";
import { controls } from "../shell/controls.ts";
import type { HitTestResult } from "./desktop.shared.ts";

/** An isolated world, so that the hit test does not interfere with the application's scripts. */
const WORLD_ID = 940;
const TIMEOUT_MS = 100;

/**
 * Returns the cursor and drag region at a point of the page, or undefined if the page is crashed, loading or
 * too busy to reply in time.
 */
async function hitTest(contents: WebContents, x: number, y: number): Promise<HitTestResult | undefined> {
  if (contents.isCrashed() || contents.isLoadingMainFrame()) return undefined;
  const result = contents.executeJavaScriptInIsolatedWorld(WORLD_ID, [
    { code: `(${HIT_TEST_SCRIPT})(${x}, ${y})` },
  ]);
  return Promise.race([result as Promise<HitTestResult>, sleep(TIMEOUT_MS).then(() => undefined)]);
}

/**
 * Like `hitTest`, but as in Electron a drag region also counts through every view above it, and is ignored
 * while the window is in full screen.
 */
export async function hitTestThroughViews(
  pageId: number,
  x: number,
  y: number,
): Promise<HitTestResult | undefined> {
  const window = controls.windows.list().find(({ pages }) => pages.some(({ id }) => id === pageId));
  if (!window) return undefined;
  const stack = window.pages.slice(0, window.pages.findIndex(({ id }) => id === pageId) + 1).reverse();
  const origin = stack[0]!.area;
  const hits = await Promise.all(
    stack.map(({ id, area }) => {
      const contents = webContents.fromId(id);
      return contents && hitTest(contents, origin.x + x - area.x, origin.y + y - area.y);
    }),
  );
  if (window.state === "fullscreen") return hits[0] && { ...hits[0], drags: false };
  return hits.find((hit) => hit?.drags) ?? hits[0];
}

const HIT_TEST_SCRIPT = /* js */ `(x, y) => {
  let element = document.elementFromPoint(x, y);
  while (element?.shadowRoot?.elementFromPoint(x, y)) {
    const inner = element.shadowRoot.elementFromPoint(x, y);
    if (inner === element) break;
    element = inner;
  }
  if (!element) return { cursor: "default", title: "", drags: false };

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
  const title = element.closest("[title]")?.title ?? "";
  return region === "drag" ? { cursor: "default", title, drags: true } : { cursor, title, drags: false };
}`;
