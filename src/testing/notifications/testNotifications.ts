/*
 * Wires a notification engine to a simulated page so that a test can follow one notification from
 * request to outcome. A request enters through `notify`, and the events the engine sends to the
 * page's frame are flattened to strings and drained with `takeEvents`. Store actions dispatched
 * meanwhile collect separately for `takeActions`. Time moves only through `advance`, which ticks
 * the mocked clock and then lets the resulting work settle. Global changes, such as the platform,
 * are undone when the test ends.
 */
import type { TestContext } from "node:test";
import { setImmediate } from "node:timers/promises";
import { type WebContents, type WebFrameMain, webContents, webFrameMain } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { captureDocument } from "../../ipc/pageSecurity.ts";
import { createNotificationEngine } from "../../notifications/notificationEngine.ts";
import { NotificationRegistry } from "../../notifications/notificationRegistry.ts";
import { createWorkspaceFocus } from "../../notifications/presentation/workspaceFocus.ts";
import { listen } from "../../store/store.shared.ts";
import { useNewProfile } from "../testLaunch.ts";
import { HERE, loadTabs, TestPage } from "../testPages.ts";

export const shownNotifications = controls.notifications;

/** Lets queued operations run, including their file and promise steps. Timers stay mocked. */
export async function settle(): Promise<void> {
  // `setImmediate` is not among the mocked timers, so each await is a real turn of the event loop.
  // Work that needs more than five turns can still be pending afterwards.
  for (let turn = 0; turn < 5; turn += 1) await setImmediate();
}

/** Creates an engine with mocked timers, and a hosted page in a tab of `HERE` that records its events. */
export function createTestNotifications(
  test: TestContext,
  { platform = "linux", tabs = ["notes*"] }: { platform?: NodeJS.Platform; tabs?: string[] } = {},
) {
  const before = process.platform;
  // `process.platform` is read-only, so plain assignment would fail. The value saved above is put
  // back after the test.
  Object.defineProperty(process, "platform", { value: platform });
  // biome-ignore lint/correctness/useHookAtTopLevel: not a React hook
  useNewProfile(test);
  // The clock starts at 1,000,000 ms, so after `advance(5000)` `Date.now()` returns 1,005,000.
  test.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1_000_000 });
  loadTabs(...tabs);

  const page = new TestPage(test, tabs[0]?.replace("*", ""));
  const events: string[] = [];
  const frame = {
    processId: 7,
    routingId: page.id,
    // Keeps the type and the detail values but drops the keys: type "click" with detail { index: 2
    // } is recorded as "click 2".
    send(channel: string, requestId: string, _id: string, event: { type: string; detail?: object }) {
      events.push([event.type, ...Object.values(event.detail ?? {})].join(" "));
      const sender = { processId: 7, frameId: page.id };
      // The reply waits for a microtask, so a listener that is added right after `send` returns
      // still receives it.
      queueMicrotask(() => page.ipc.emit(`${channel}@${requestId}`, sender, { resolved: undefined }));
    },
  } as unknown as WebFrameMain;
  test.mock.method(webContents, "fromId", () => page as unknown as WebContents);
  test.mock.method(webFrameMain, "fromId", () => frame);

  const registry = new NotificationRegistry();
  const engine = createNotificationEngine({ registry, focus: createWorkspaceFocus(registry) });
  const actions: string[] = [];
  const stopListening = listen(
    () => true,
    ({ type }) => actions.push(type),
  );
  test.after(() => {
    stopListening();
    for (const { id } of shownNotifications.list()) shownNotifications.close(id);
    Object.defineProperty(process, "platform", { value: before });
  });

  const pageSource = {
    sourceWebContentsId: page.id,
    sourceFrame: [7, page.id],
    tabId: page.tabId,
    isSameDocument: captureDocument(page.contents),
  } as const;
  const notifierSource = { notifierWorkspace: { serverReference: HERE, serverUrl: HERE } };
  return {
    ...engine,
    registry,
    page,
    pageSource,
    notifierSource,
    /** Asks as the page, or as a notifier, and waits until the notification is shown. */
    async notify(request: object, source: typeof pageSource | typeof notifierSource = pageSource) {
      // The default title comes first, so a title in `request` replaces it.
      const id = await engine.handleCreateEvent({ title: "Ada", ...request }, source);
      await settle();
      return id;
    },
    /** Returns what the page received since the last call. */
    takeEvents: () => events.splice(0),
    takeActions: () => actions.splice(0),
    async advance(milliseconds: number) {
      test.mock.timers.tick(milliseconds);
      await settle();
    },
  };
}
