import assert from "node:assert/strict";
import { afterEach, before, mock, test } from "node:test";
import { atom } from "jotai/vanilla";
import * as settings from "../state/settings/settings.shared.ts";
import { openPage, runtime, settle, type TestPageProcess } from "../testing/testPageProcesses.ts";
import { markRendererAsTrustedDispatcher } from "./actionBus.ts";
import { OVERLAY_WRITABLE_ATOM_KEYS } from "./atomKeys.shared.ts";
import { lockRendererAtomWritesToPolicy, syncAtomFromMain } from "./atomSync.shared.ts";
import { mirrorAtoms, restrictRendererAtomWrites } from "./atomSync.ts";
import { desktopStore } from "./store.shared.ts";

const CHANNEL = "atom-state/isSideBarEnabled";
const isShown = () => desktopStore.get(settings.isSideBarEnabledAtom);

before(() => mirrorAtoms(runtime));

afterEach(() => {
  lockRendererAtomWritesToPolicy([]);
  settings.setIsSideBarEnabled(true);
  mock.restoreAll();
});

function openTrustedPage(): TestPageProcess {
  const page = openPage();
  markRendererAsTrustedDispatcher(page.contents, { projectState: () => {}, projectAction: () => undefined });
  return page;
}

/** Loads the page's own copy of the settings module. */
async function loadSettings(page: TestPageProcess) {
  const copy = await page.load<typeof settings>(import.meta.resolve("../state/settings/settings.shared.ts"));
  const { desktopStore: store } = await page.load<typeof import("./store.shared.ts")>(
    import.meta.resolve("./store.shared.ts"),
  );
  return { ...copy, isShown: () => store.get(copy.isSideBarEnabledAtom) };
}

test("syncs a setting changed in one page to the main process and other pages", async () => {
  settings.setIsSideBarEnabled(false);
  const pages = [openTrustedPage(), openTrustedPage()];
  const [one, other] = [await loadSettings(pages[0]!), await loadSettings(pages[1]!)];
  await settle();
  assert.deepEqual([one.isShown(), other.isShown()], [false, false], "both fetch the initial value");

  one.setIsSideBarEnabled(true);
  assert.equal(one.isShown(), true, "the page does not wait for the main process");
  await settle();
  assert.deepEqual([isShown(), other.isShown()], [true, true]);

  for (const page of pages) page.received.length = 0;
  one.setIsSideBarEnabled(true);
  one.setIsSideBarEnabled("yes" as unknown as boolean);
  await settle();
  assert.deepEqual(
    pages.map(({ received }) => received.length),
    [0, 0],
    "unchanged and invalid values are not broadcast",
  );
});

test("a late initial value does not overwrite a newer value from the main process or the page", async () => {
  for (const setNewer of [
    () => settings.setIsSideBarEnabled(false),
    (page: Awaited<ReturnType<typeof loadSettings>>) => page.setIsSideBarEnabled(false),
  ]) {
    settings.setIsSideBarEnabled(true);
    const page = openTrustedPage();
    const { invoke } = page.bridge;
    const late = Promise.withResolvers<void>();
    page.bridge.invoke = async (channel) => {
      const reply = await invoke(channel);
      await late.promise;
      return reply;
    };
    const copy = await loadSettings(page);
    await settle();
    setNewer(copy);
    await settle();
    late.resolve();
    await settle();
    assert.equal(copy.isShown(), false);
  }
});

test("ignores writes from unauthorized pages, and reverts a page's write to a locked setting", async () => {
  const [overlay, untrusted, root] = [openTrustedPage(), openPage(), openTrustedPage()];
  restrictRendererAtomWrites(overlay.contents, OVERLAY_WRITABLE_ATOM_KEYS);
  overlay.bridge.send(`${CHANNEL}/set`, false);
  untrusted.bridge.send(`${CHANNEL}/set`, false);
  overlay.bridge.send("atom-state/isCalendarReminderLinkOnly/set", false);
  await settle();
  assert.equal(isShown(), true);
  assert.equal(settings.getPersistedAtomValues().isCalendarReminderLinkOnly, false);
  assert.equal(await untrusted.bridge.invoke(`${CHANNEL}/initial`), undefined);
  assert.deepEqual(untrusted.received.length, 1);

  const copy = await loadSettings(root);
  await settle();
  lockRendererAtomWritesToPolicy(["isSideBarEnabled"]);
  copy.setIsSideBarEnabled(false);
  assert.equal(copy.isShown(), false);
  await settle();
  assert.equal(copy.isShown(), true);
  settings.setIsSideBarEnabled(false);
  assert.equal(isShown(), true);
});

test("broadcasts the final value even if a subscriber changes it or throws", async () => {
  const page = openTrustedPage();
  const copy = await loadSettings(page);
  await settle();
  const undo = desktopStore.sub(settings.isSideBarEnabledAtom, () => {
    if (!isShown()) settings.setIsSideBarEnabled(true);
  });
  settings.setIsSideBarEnabled(false);
  undo();
  await settle();
  assert.deepEqual([isShown(), copy.isShown()], [true, true]);

  mock.method(console, "error", () => {});
  const stop = desktopStore.sub(settings.isSideBarEnabledAtom, () => assert.fail("subscriber"));
  copy.setIsSideBarEnabled(false);
  await settle();
  stop();
  assert.deepEqual([isShown(), copy.isShown()], [false, false]);
});

test("broadcasts a main-owned atom for each new object, and throws if a page sets it", async () => {
  const opened = atom<unknown>(null);
  const setOpened = syncAtomFromMain(opened, "openDialog");
  const page = openTrustedPage();
  const sync = await page.load<typeof import("./atomSync.shared.ts")>(
    import.meta.resolve("./atomSync.shared.ts"),
  );
  const { desktopStore: store } = await page.load<typeof import("./store.shared.ts")>(
    import.meta.resolve("./store.shared.ts"),
  );
  globalThis.desktopIpc = page.bridge;
  const copy = atom<unknown>("unknown");
  const set = sync.syncAtomFromMain(copy, "openDialog");
  Reflect.deleteProperty(globalThis, "desktopIpc");
  await settle();
  assert.equal(store.get(copy), null);

  page.received.length = 0;
  setOpened({ name: "about" });
  setOpened({ name: "about" });
  await settle();
  assert.deepEqual(
    page.received.map(({ channel }) => channel),
    ["atom-state/openDialog", "atom-state/openDialog"],
  );
  assert.deepEqual(store.get(copy), { name: "about" });
  assert.throws(() => set("x"), /syncAtomFromMain: atom-state\/openDialog is main-write-only/);
});

test("logs an error and continues when the page's bridge rejects a channel", async () => {
  const errors = mock.method(console, "error", () => {});
  const page = openTrustedPage();
  page.bridge.send = (channel) => {
    throw new Error(`IPC channel is not exposed to the overlay: ${channel}`);
  };
  const copy = await loadSettings(page);
  await settle();
  copy.setIsSideBarEnabled(false);
  assert.equal(
    errors.mock.calls[0]?.arguments[1],
    `Atom channel ${CHANNEL}/set is unavailable in this renderer`,
  );
  assert.equal(isShown(), true);
});
