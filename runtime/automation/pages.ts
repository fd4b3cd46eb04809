import type { Page } from "../engine/chromiumPage.ts";
import { heartbeat } from "../engine/heartbeat.ts";
import type { PageInput } from "../engine/pageHost.ts";
import { pageControl, type WebContents, webContents } from "../engine/webContents.ts";
import { controls } from "../shell/controls.ts";
import { noteTouch } from "./pagePictures.ts";

export interface PageDescription {
  readonly id: number;
  readonly url: string;
  readonly title: string;
  readonly loading: boolean;
  readonly crashed: boolean;
  /** May be slowed down while it is hidden. */
  readonly throttled: boolean;
  /** The window in which it can be seen. */
  readonly window: number | undefined;
}

function findPage(id: number): Page {
  const contents = webContents.fromId(id);
  if (!contents || contents.isDestroyed()) throw new Error(`There is no page ${id} any more`);
  return pageControl(contents) as Page;
}

function findWindow(pageId: number) {
  return controls.windows.list().find(({ pages }) => pages.some(({ id }) => id === pageId));
}

/** Only what can be seen lies in a window. */
function describePage(contents: WebContents): PageDescription {
  const { id } = contents;
  return {
    id,
    url: contents.getURL(),
    title: contents.getTitle(),
    loading: contents.isLoading(),
    crashed: contents.isCrashed(),
    throttled: contents.getBackgroundThrottling(),
    window: controls.windows
      .list()
      .find((window) => window.visible && window.pages.some((page) => page.id === id))?.id,
  };
}

/** The page that a person reaches at this point of the page: itself, or one that lies above it. */
function findReached(pageId: number, x: number, y: number): number | undefined {
  const { pages = [] } = findWindow(pageId) ?? {};
  const own = pages.find(({ id }) => id === pageId)?.area;
  return pages.findLast(({ area }) => {
    const [left, top] = [own!.x + x - area.x, own!.y + y - area.y];
    return left >= 0 && top >= 0 && left < area.width && top < area.height;
  })?.id;
}

function moveCursor(pageId: number, x: number, y: number): void {
  const window = findWindow(pageId);
  const area = window?.pages.find(({ id }) => id === pageId)?.area;
  if (area)
    controls.displays.moveCursor({ x: window.content.x + area.x + x, y: window.content.y + area.y + y });
}

/** What a person does with mouse and keyboard while this page has them. */
export async function sendInput(pageId: number, input: PageInput): Promise<void> {
  noteTouch();
  if ("x" in input) moveCursor(pageId, input.x, input.y);
  await findPage(pageId).input(input);
}

/** Unlike the application's own scripts, these do not wait until the page has loaded. */
async function evaluate(id: number, code: string, world: "page" | "bridge" = "page"): Promise<unknown> {
  const { frames, devtools } = findPage(id);
  // Without one, the browser takes the page's own.
  const contextId = world === "page" ? undefined : frames.contextOf(frames.main, world);
  if (world !== "page" && contextId === undefined) throw new Error(`The page ${id} has no bridge script`);
  const options = { contextId, awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = await devtools.send("Runtime.evaluate", {
    expression: code,
    ...options,
  });
  if (!exceptionDetails) return result.value;
  const { exception, text } = exceptionDetails;
  throw new Error(exception?.description ?? `${text} ${JSON.stringify(exception?.value)}`);
}

export const pages = {
  list: () => webContents.getAllWebContents().map(describePage),
  findReached,
  input: sendInput,
  evaluate,
  picture: (id: number) => findPage(id).picture(),
  /** Ends its process, which other pages may share. */
  crash: (id: number) => findPage(id).contents.forcefullyCrashRenderer(),
  /** Closes it from outside, without a word to the page or to the application. */
  close: (id: number) => findPage(id).destroy(),
  /** Keeps the page busy until it is freed. */
  hang: (id: number) => findPage(id).devtools.tell("Runtime.evaluate", { expression: "for (;;);" }),
  /** How long a page may be silent until it counts as hanging. */
  setPatience(milliseconds: number) {
    heartbeat.patience = milliseconds;
  },
  free: (id: number) => findPage(id).devtools.tell("Runtime.terminateExecution"),
};
