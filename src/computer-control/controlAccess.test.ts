/*
 * Checks when the consent dialog may appear and what its answers lead to, using a faked session
 * that is neither enabled nor ready. The root window is registered once for all tests, because
 * without it a request ends as canceled before any dialog.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BrowserWindow, dialog, type MessageBoxOptions } from "electron";
import { mainI18n } from "../i18n/mainI18n.ts";
import { registerRootWindow } from "../rootWindow/rootWindow.ts";
import { lockRendererAtomWritesToPolicy } from "../store/atomSync.shared.ts";
import { TestPage } from "../testing/testPages.ts";
import { createControlAccess } from "./controlAccess.ts";
import type { ControlSession } from "./controlSession.ts";

mainI18n.setUp();
const window = new BrowserWindow();
registerRootWindow(window);
const isOff = () => false;
/**
 * Holds just the members that the access code reads. Being off, it lets each request get as far as
 * the dialog unless a rule under test prevents it.
 */
const session = {
  isComputerControlShutdownPending: false,
  isReady: isOff,
  isEnabled: isOff,
} as unknown as ControlSession;

test("a page must leave 15 s between two requests, however long the dialog was open", async (t) => {
  // The first request at 1,000,000 blocks others until 1,015,000. The dialog closes at 1,014,999,
  // one millisecond too early for the next. After that millisecond a request is let through, and
  // since its dialog lasts the full 15,000 ms, another may follow at once.
  let now = 1_000_000;
  t.mock.method(performance, "now", () => now);
  let dialogMs = 14_999;
  t.mock.method(dialog, "showMessageBox", async () => {
    now += dialogMs;
    throw new Error("Closed");
  });
  const { request } = createControlAccess(session);
  const { contents } = new TestPage(t).show();
  await assert.rejects(request(contents), /Closed/);
  assert.match((await request(contents)).error!, /wait a moment/);
  now += 1;
  dialogMs = 15_000;
  await assert.rejects(request(contents), /Closed/);
  await assert.rejects(request(contents), /Closed/);
});

test("asks for nothing if an administrator has locked computer control off", async (t) => {
  const ask = t.mock.method(dialog, "showMessageBox", () => assert.fail("Asked")).mock;
  lockRendererAtomWritesToPolicy(["isComputerControlEnabled"]);
  // The lock is global state and would otherwise make the next test pass without a dialog.
  t.after(() => lockRendererAtomWritesToPolicy([]));
  const { request, enableComputerControl } = createControlAccess(session);
  const { contents } = new TestPage(t).show();
  // The elements are evaluated in order, so the calls are counted after both attempts.
  assert.deepEqual(
    [(await request(contents)).success, await enableComputerControl(), ask.callCount()],
    [false, false, 0],
  );
});

test("Enter does not allow control", async (t) => {
  // Answers with the default button, as Enter does, and with the first button if no default is
  // set.
  const pressEnter = async (_parent: unknown, { defaultId = 0 }: MessageBoxOptions) => ({
    response: defaultId,
  });
  t.mock.method(dialog, "showMessageBox", pressEnter as typeof dialog.showMessageBox);
  // The page has to be the active tab, as the same canceled answer would otherwise come without a
  // dialog.
  const { contents } = new TestPage(t).show();
  assert.deepEqual(await createControlAccess(session).request(contents), { success: false, canceled: true });
});
