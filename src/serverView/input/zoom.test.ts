/*
 * Checks that a workspace's pages show the same zoom level and that the stored levels follow the
 * server list. Fake pages record the level they were given, and emitting their events plays the
 * part of Chromium. The real store is used, and both it and the registered pages carry over from
 * one test to the next.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { WebContents } from "electron";
import { workspaceZoomLevelsAtom } from "../../state/settings/workspaceSettings.shared.ts";
import { SERVERS_LOADED } from "../../store/actions.shared.ts";
import { desktopStore, internalDispatch } from "../../store/store.shared.ts";
import { getWorkspaceZoomLevel, initializeWorkspaceZoom, setWorkspaceZoomLevel } from "./zoom.ts";

const [HERE, THERE] = ["https://here.example/", "https://there.example/"] as const;

function loadServers(...urls: string[]): void {
  internalDispatch({ type: SERVERS_LOADED, payload: { servers: urls.map((url) => ({ url })) } });
}

class Page extends EventEmitter {
  static count = 0;
  /**
   * Views are registered by id, so a repeated id would make `initializeWorkspaceZoom` skip the new
   * page.
   */
  readonly id = ++Page.count;
  shownLevel: number | undefined;

  setZoomLevel(level: number): void {
    this.shownLevel = level;
  }
}

function openPage(reference: string) {
  const page = new Page();
  const contents = page as unknown as WebContents;
  initializeWorkspaceZoom(contents, reference);
  return { page, contents };
}

test("shares one clamped zoom level among a workspace's pages, including ones opened later", () => {
  loadServers(HERE, THERE);
  const [home, tab, elsewhere] = [openPage(HERE), openPage(HERE), openPage(THERE)];
  setWorkspaceZoomLevel(home.contents, 8);
  // The first step goes from 8 to 9, and the other nine are clamped there.
  for (let turn = 0; turn < 10; turn += 1) tab.page.emit("zoom-changed", {}, "in");
  const levels = [home, tab, elsewhere, openPage(HERE)].map(({ page }) => page.shownLevel);
  assert.deepEqual(levels, [9, 9, 0, 9]);

  home.page.shownLevel = 0;
  home.page.emit("did-navigate");
  assert.equal(home.page.shownLevel, 9, "Chromium's per-host level is overridden after a navigation");

  // A destroyed page is no longer registered, so setting its level changes nothing and reading it
  // gives 0.
  tab.page.emit("destroyed");
  setWorkspaceZoomLevel(tab.contents, 1);
  assert.deepEqual([getWorkspaceZoomLevel(tab.contents), getWorkspaceZoomLevel(home.contents)], [0, 9]);
});

test("drops a removed workspace's zoom level, unless the server list is empty", () => {
  desktopStore.set(workspaceZoomLevelsAtom, { [HERE]: 1, [THERE]: 2 });
  loadServers();
  const { contents } = openPage(HERE);
  setWorkspaceZoomLevel(contents, 3);
  assert.deepEqual(desktopStore.get(workspaceZoomLevelsAtom), { [HERE]: 3, [THERE]: 2 });
  // The list now has an entry but lacks `THERE`, so the next change drops that level. -20 is
  // clamped to -9.
  loadServers(HERE);
  setWorkspaceZoomLevel(contents, -20);
  assert.deepEqual(desktopStore.get(workspaceZoomLevelsAtom), { [HERE]: -9 });
});
