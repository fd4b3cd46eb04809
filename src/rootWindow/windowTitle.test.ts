import assert from "node:assert/strict";
import { test } from "node:test";
import type { BrowserWindow } from "electron";
import type { Server } from "../servers/server.shared.ts";
import { currentViewActions } from "../state/settings/currentView.shared.ts";
import { setIsTrayIconEnabled } from "../state/settings/settings.shared.ts";
import { desktopStore, INITIAL_STATE, rootStateAtom } from "../store/store.shared.ts";
import { followWorkspaceTitle } from "./windowTitle.ts";

const [HERE, THERE] = ["https://here.example/", "https://there.example/"] as const;
const { platform } = process;

test("uses the page title, prefixed with the unread badge on Windows when the tray icon is off", (t) => {
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));
  let title = "";
  const window = {
    isDestroyed: () => false,
    getTitle: () => title,
    setTitle: (text: string) => (title = text),
  } as unknown as BrowserWindow;
  const stop = followWorkspaceTitle(window);
  const applicationName = title;
  currentViewActions.selectServer(HERE);
  const show = (here: Partial<Server>, there: Partial<Server> = {}) => {
    const servers = [
      { url: HERE, ...here },
      { url: THERE, ...there },
    ];
    desktopStore.set(rootStateAtom, { ...INITIAL_STATE, servers });
    return title;
  };

  assert.equal(show({ title: "Here", pageTitle: "(99+) Inbox" }), "Inbox");
  assert.equal(show({ title: "Here", pageTitle: "" }, { badge: 3 }), "Here");
  assert.equal(show({}), applicationName);
  assert.equal(show({ pageTitle: "x".repeat(300) }), "x".repeat(300));
  assert.equal(show({ url: "https://other.example/", title: "Other" }), applicationName);

  Object.defineProperty(process, "platform", { value: "win32" });
  setIsTrayIconEnabled(false);
  assert.equal(show({ title: "Here", badge: "•" }, { badge: 3 }), "(3) Here");
  assert.equal(show({ title: "Here" }, { badge: "•" }), "(•) Here");
  setIsTrayIconEnabled(true);
  assert.equal(title, "Here");
  stop();
});
