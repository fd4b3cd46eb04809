import assert from "node:assert/strict";
import { test } from "node:test";
import { BrowserWindow, dialog } from "electron";
import { mainI18n } from "../i18n/mainI18n.ts";
import { registerRootWindow } from "../rootWindow/rootWindow.ts";
import { TestPage } from "../testing/testPages.ts";
import { createControlAccess } from "./controlAccess.ts";
import type { ControlSession } from "./controlSession.ts";

test("a page cannot ask again at once after a consent dialog that failed", async (t) => {
  mainI18n.setUp();
  registerRootWindow(new BrowserWindow(), { isTransparent: false });
  t.mock.method(dialog, "showMessageBox", () => Promise.reject(new Error("Closed")));
  const isOff = () => false;
  const session = { isShutdownPending: false, isReady: isOff, isEnabled: isOff } as unknown as ControlSession;
  const { request } = createControlAccess(session);
  const { contents } = new TestPage(t).show();
  await assert.rejects(request(contents), /Closed/);
  assert.match((await request(contents)).error!, /wait a moment/);
});
