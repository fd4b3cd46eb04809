/*
 * Mounts the selected workspace's home view at bounds computed from the window, since the root
 * page can't supply them yet. Its events are held from before the mount until the view is adopted.
 * The same buffer marks the view as not adopted, which the timer checks when the grace period
 * ends.
 */
import type { Rectangle } from "electron";
import { CHROME_BAR_HEIGHT, SIDEBAR_RAIL_WIDTH } from "../../rootWindow/chromeBar.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { HOME_TAB_ID, type Server } from "../../servers/server.shared.ts";
import { getServerId, getServerPartition } from "../../servers/serverIdentity.shared.ts";
import { buildViewKey } from "../../servers/viewKey.shared.ts";
import { normalizeWorkspaceNavigationUrl } from "../../servers/workspaceUrls.shared.ts";
import { currentServerAtom } from "../../state/settings/currentView.shared.ts";
import { isSideBarEnabledAtom } from "../../state/settings/settings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { dropHeldEvents, hasHeldEvents, holdEventsUntilShellMount } from "./events.ts";
import { warnOnFailure } from "./log.ts";
import { mountServerWebContentsView } from "./mount.ts";
import { getServerTabContents } from "./registry.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

const SHELL_MOUNT_GRACE_MS = 30_000;

/**
 * Starts loading the selected workspace's home tab, the slowest part of start-up, while the root page is
 * still starting. The root page adopts the view by mounting it, and then receives the events held for it.
 */
export function mountSelectedHomeAhead(): void {
  warnOnFailure("early home mount skipped", () => {
    const server = desktopStore.get(currentServerAtom);
    const bounds = readHomeBounds();
    if (server && bounds) mountHome(server, bounds);
  });
}

function mountHome(server: Server, initialBounds: Rectangle): void {
  const home = { serverId: getServerId(server), tabId: HOME_TAB_ID };
  // Holding events for a view that is already mounted would cut the root page off from them.
  if (getServerTabContents(home)) return;
  const key = buildViewKey(home);
  const serverUrl = server.url;
  // Falls back to the server's own URL if there is no last path or it can't be normalized.
  const url = (server.lastPath && normalizeWorkspaceNavigationUrl(serverUrl, server.lastPath)) || serverUrl;
  const partition = getServerPartition(server);

  // Must come before the mount, which can already cause events that nobody is listening for.
  holdEventsUntilShellMount(key);
  try {
    mountServerWebContentsView({ ...home, serverUrl, url, partition, initialBounds });
  } finally {
    // After a failed mount, a leftover buffer would swallow the events of a later view with the
    // same key.
    if (!getServerTabContents(home)) dropHeldEvents(key);
  }
  const unmountUnlessAdopted = () => {
    if (hasHeldEvents(key)) unmountServerWebContentsView(home);
  };
  // `unref` keeps this timer from holding the process open.
  setTimeout(unmountUnlessAdopted, SHELL_MOUNT_GRACE_MS).unref();
}

function readHomeBounds(): Rectangle | undefined {
  const content = getLiveRootWindow()?.getContentBounds();
  if (!content) return undefined;
  const x = desktopStore.get(isSideBarEnabledAtom) ? SIDEBAR_RAIL_WIDTH : 0;
  const y = CHROME_BAR_HEIGHT;
  // Relative to the window's content area, so the content's own x and y are left out. A window too
  // small to leave any room gives undefined, and nothing is mounted.
  const bounds = { x, y, width: content.width - x, height: content.height - y };
  return bounds.width > 0 && bounds.height > 0 ? bounds : undefined;
}
