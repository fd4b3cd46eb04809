import type { WebContents } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { findServerByReference } from "../../servers/serverIdentity.shared.ts";
import {
  clampZoomLevel,
  setWorkspaceZoomLevels,
  workspaceZoomLevelsAtom,
} from "../../state/settings/workspaceSettings.shared.ts";
import { desktopStore, getState } from "../../store/store.shared.ts";
import { isServerTabContents } from "../../workspaceContents/workspaceContents.ts";
import type { ZoomChange } from "./shortcutKeys.ts";

const logger = createLogger("serverView/zoom");

interface ZoomedView {
  readonly contents: WebContents;
  readonly serverReference: string;
  level: number;
}

const workspaceViews = new Map<number, ZoomedView>();

/** All pages of a workspace share one zoom level, which is persisted. */
export function initializeWorkspaceZoom(contents: WebContents, serverReference: string): void {
  const { id } = contents;
  if (workspaceViews.has(id)) return;
  const level = desktopStore.get(workspaceZoomLevelsAtom)[serverReference] ?? 0;
  const view: ZoomedView = { contents, serverReference, level };
  workspaceViews.set(id, view);
  applyLevel(view);
  // Chromium keeps a zoom level per host, so a navigation may change it.
  contents.on("did-navigate", () => applyLevel(view));
  contents.on("zoom-changed", (_event, direction) => {
    setWorkspaceZoomLevel(contents, view.level + (direction === "in" ? 1 : -1));
  });
  contents.once("destroyed", () => workspaceViews.delete(id));
}

export function getWorkspaceZoomLevel(contents: WebContents): number {
  return workspaceViews.get(contents.id)?.level ?? 0;
}

/** Zooms the page, or all pages of its workspace if it is a workspace's tab. */
export function zoomPage(contents: WebContents, change: ZoomChange): void {
  const isServerTab = isServerTabContents(contents);
  const currentLevel = isServerTab ? getWorkspaceZoomLevel(contents) : contents.getZoomLevel();
  const nextLevel = change === "reset" ? 0 : clampZoomLevel(currentLevel + (change === "in" ? 1 : -1));
  logger.debug("zoom", { isServerTab, currentLevel, nextLevel });
  if (isServerTab) {
    setWorkspaceZoomLevel(contents, nextLevel);
  } else {
    // By default, Chromium has one zoom level per host, so that a popup would also zoom its workspace's tabs.
    contents.setZoomMode("isolated");
    contents.setZoomLevel(nextLevel);
  }
}

export function setWorkspaceZoomLevel(contents: WebContents, wantedLevel: number): void {
  const view = workspaceViews.get(contents.id);
  if (!view) {
    logger.debug("setWorkspaceZoomLevel: contents not registered", contents.id, [...workspaceViews.keys()]);
    return;
  }
  const level = clampZoomLevel(wantedLevel);
  const { serverReference } = view;
  rememberLevel(serverReference, level);
  for (const other of workspaceViews.values()) {
    if (other.serverReference !== serverReference) continue;
    other.level = level;
    applyLevel(other);
  }
}

/** Also drops the levels of removed workspaces. */
function rememberLevel(serverReference: string, level: number): void {
  const { servers } = getState();
  const others = Object.entries(desktopStore.get(workspaceZoomLevelsAtom)).filter(
    ([reference]) =>
      reference !== serverReference &&
      (servers.length === 0 || findServerByReference(servers, reference) !== undefined),
  );
  // The stored map is capped and keeps its first entries, so this one goes first.
  setWorkspaceZoomLevels({ [serverReference]: level, ...Object.fromEntries(others) });
}

function applyLevel({ contents, level }: ZoomedView): void {
  try {
    contents.setZoomLevel(level);
  } catch (error) {
    logger.warn("Could not apply workspace zoom", error);
  }
}
