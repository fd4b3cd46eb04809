import assert from "node:assert/strict";
import { test } from "node:test";
import { BrowserWindow, dialog, type MessageBoxOptions } from "electron";
import { mainI18n } from "../i18n/mainI18n.ts";
import { setOverlayVisible } from "../rootWindow/overlay/overlayView.ts";
import { registerRootWindow } from "../rootWindow/rootWindow.ts";
import { lockRendererAtomWritesToPolicy } from "../store/atomSync.shared.ts";
import { TestPage } from "../testing/testPages.ts";
import { createControlAccess } from "./controlAccess.ts";
import type { ControlSession } from "./controlSession.ts";

mainI18n.setUp();
const window = new BrowserWindow();
registerRootWindow(window, { isTransparent: false });
const isOff = () => false;
const session = {
  isComputerControlShutdownPending: false,
  isReady: isOff,
  isEnabled: isOff,
} as unknown as ControlSession;

test("a page cannot ask again at once after a consent dialog that failed", async (t) => {
  t.mock.method(dialog, "showMessageBox", () => Promise.reject(new Error("Closed")));
  const { request } = createControlAccess(session);
  const { contents } = new TestPage(t).show();
  await assert.rejects(request(contents), /Closed/);
  assert.match((await request(contents)).error!, /wait a moment/);
});

test("asks for nothing if an administrator has locked computer control off", async (t) => {
  const ask = t.mock.method(dialog, "showMessageBox", () => assert.fail("Asked")).mock;
  lockRendererAtomWritesToPolicy(["isComputerControlEnabled"]);
  t.after(() => lockRendererAtomWritesToPolicy([]));
  const { request, enableComputerControl } = createControlAccess(session);
  const { contents } = new TestPage(t).show();
  assert.deepEqual(
    [(await request(contents)).success, await enableComputerControl(), ask.callCount()],
    [false, false, 0],
  );
});

test("Enter does not allow control, and a page under a dialog cannot ask for it", async (t) => {
  const pressEnter = async (_parent: unknown, { defaultId = 0 }: MessageBoxOptions) => ({
    response: defaultId,
  });
  const ask = t.mock.method(dialog, "showMessageBox", pressEnter as typeof dialog.showMessageBox).mock;
  const { contents } = new TestPage(t).show();
  for (const isCovered of [true, false]) {
    setOverlayVisible(isCovered);
    const outcome = await createControlAccess(session).request(contents);
    assert.deepEqual([outcome, ask.callCount()], [{ success: false, canceled: true }, isCovered ? 0 : 1]);
  }
});
