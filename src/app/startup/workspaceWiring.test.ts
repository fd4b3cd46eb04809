/*
 * Wires two root windows one after the other, which works only if closing the first has released
 * what it registered.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BrowserWindow, ipcMain } from "electron";
import { installMainRuntime } from "../../platform/mainRuntime.ts";
import { registerRootWindow } from "../../rootWindow/rootWindow.ts";
import { markStoreReady } from "../../store/store.shared.ts";
import { attachGuestWebContentsEvents } from "./workspaceWiring.ts";

test("wires the root window, and frees its channels for the next one", async () => {
  installMainRuntime({ channels: ipcMain, listPages: () => [] });
  markStoreReady();
  for (const name of ["first window", "second window"]) {
    const window = new BrowserWindow({ show: false });
    registerRootWindow(window);
    await attachGuestWebContentsEvents();
    assert.equal(window.listenerCount("app-command"), 1, name);
    // Destroying the window emits `closed`, which runs the combined undo. Without that, the next
    // pass would register the same channels a second time.
    window.destroy();
  }
});
