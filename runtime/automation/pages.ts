import { countOutputChange } from "../engine/media/audioDevices.ts";
import type { Page } from "../engine/pages/chromiumPage.ts";
import { heartbeat } from "../engine/pages/heartbeat.ts";
import type { PageInput } from "../engine/pages/pageHost.ts";
import { listPages, pageControl, type WebContents, webContents } from "../engine/pages/webContents.ts";
import { controls } from "../shell/controls.ts";
import { recordInput } from "./pagePictures.ts";

export interface PageDescription {
  readonly id: number;
  readonly url: string;
  readonly title: string;
  readonly loading: boolean;
  readonly crashed: boolean;
  readonly audible: boolean;
  /** True if background throttling is enabled. */
  readonly throttled: boolean;
  readonly hasDevTools: boolean;
  /** The id of the visible window that shows the page, if any. */
  readonly window: number | undefined;
}

function findPage(id: number): Page {
  const contents = webContents.fromId(id);
  if (!contents || contents.isDestroyed()) throw new Error(`Page ${id} does not exist`);
  return pageControl(contents) as Page;
}

function findWindow(pageId: number) {
  return controls.windows.list().find(({ pages }) => pages.some(({ id }) => id === pageId));
}

function describePage(contents: WebContents): PageDescription {
  const { id } = contents;
  return {
    id,
    url: findPage(id).navigation.url,
    title: contents.getTitle(),
    loading: contents.isLoading(),
    crashed: contents.isCrashed(),
    audible: contents.isCurrentlyAudible(),
    throttled: contents.getBackgroundThrottling(),
    hasDevTools: contents.isDevToolsOpened(),
    window: controls.windows
      .list()
      .find((window) => window.visible && window.pages.some((page) => page.id === id))?.id,
  };
}

/** Returns the page that a click at this point of `pageId` would hit: that page or a view covering it. */
function findPageAt(pageId: number, x: number, y: number): number | undefined {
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

/** Sends mouse or keyboard input to a page as if it came from the user. */
export async function sendInput(pageId: number, input: PageInput): Promise<void> {
  recordInput();
  if ("x" in input) moveCursor(pageId, input.x, input.y);
  await findPage(pageId).input(input);
}

/** Evaluates code in the main frame. Unlike `executeJavaScript`, does not wait for the page to load. */
async function evaluate(id: number, code: string, world: "page" | "bridge" = "page"): Promise<unknown> {
  const { frames, devtools } = findPage(id);
  // Without a `contextId`, Chromium evaluates in the page's main world.
  const contextId = world === "page" ? undefined : frames.contextOf(frames.main, world);
  if (world !== "page" && contextId === undefined) throw new Error(`Page ${id} has no bridge script`);
  const options = { contextId, awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = await devtools.send("Runtime.evaluate", {
    expression: code,
    ...options,
  });
  if (!exceptionDetails) return result.value;
  const { exception, text } = exceptionDetails;
  throw new Error(exception?.description ?? `${text} ${JSON.stringify(exception?.value)}`);
}

/**
 * Plays the machine's sound on another device, for example because the user puts on a headset. On Windows, a
 * loopback capture stays with its device and falls silent.
 */
export function setDefaultOutput(): void {
  countOutputChange();
  for (const { id } of listPages()) {
    const { devtools, frames, reports, worlds } = findPage(id);
    if (process.platform === "win32") reports.dispatch(frames.main, worlds.settings.changeCapture, "silence");
    const expression = `navigator.mediaDevices?.dispatchEvent(new Event("devicechange"))`;
    devtools.sendAndForget("Runtime.evaluate", { expression });
  }
}

export const pages = {
  list: () => listPages().map(describePage),
  findPageAt,
  input: sendInput,
  evaluate,
  picture: (id: number) => findPage(id).picture(),
  /** Crashes the page's renderer process, which other pages may share. */
  crash: (id: number) => findPage(id).contents.forcefullyCrashRenderer(),
  /** Destroys the page without asking the page or the application first. */
  close: (id: number) => findPage(id).destroy(),
  /** Blocks the page in an endless loop until `unhang` is called. */
  hang: (id: number) => findPage(id).devtools.sendAndForget("Runtime.evaluate", { expression: "for (;;);" }),
  /** Sets how long a page may take to reply to a ping before 'unresponsive' is emitted. */
  setHangTimeout(milliseconds: number) {
    heartbeat.timeout = milliseconds;
  },
  /** Ends the page's screen captures or their system audio, as when the OS stops them. */
  endCapture(id: number, kind: "audio" | "video") {
    const { frames, reports, worlds } = findPage(id);
    reports.dispatch(frames.main, worlds.settings.changeCapture, kind);
  },
  unhang: (id: number) => findPage(id).devtools.sendAndForget("Runtime.terminateExecution"),
};
