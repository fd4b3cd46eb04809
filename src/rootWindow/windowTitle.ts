import { app, type BrowserWindow } from "electron";
import { atom } from "jotai/vanilla";
import type { Undo } from "../lang/undo.shared.ts";
import { findServerByReference } from "../servers/serverIdentity.shared.ts";
import { stripWebUnreadTitlePrefix } from "../servers/workspaceTabs.shared.ts";
import { currentViewAtom } from "../state/settings/currentView.shared.ts";
import { isTrayIconEnabledAtom } from "../state/settings/settings.shared.ts";
import { selectGlobalBadge } from "../store/servers/globalBadge.shared.ts";
import { desktopStore, rootStateAtom } from "../store/store.shared.ts";
import { guardWindowUpdate } from "./guardWindowUpdate.ts";

const windowTitleAtom = atom((get) => {
  const view = get(currentViewAtom);
  const server =
    view === "add-new-server" ? undefined : findServerByReference(get(rootStateAtom).servers, view.url);
  const title = stripWebUnreadTitlePrefix(server?.pageTitle ?? "") || server?.title || app.getName();
  // Only Windows without a tray icon needs the badge in the title.
  // Elsewhere the dock, the launcher or the tray icon shows it.
  const showsBadge = process.platform === "win32" && !get(isTrayIconEnabledAtom);
  const badge = showsBadge && selectGlobalBadge(get(rootStateAtom));
  return badge ? `(${badge}) ${title}` : title;
});

/** Keeps the window title, shown in the taskbar and window switcher, in sync with the selected workspace. */
export function followWorkspaceTitle(window: BrowserWindow): Undo {
  const apply = guardWindowUpdate(window, () => {
    const title = desktopStore.get(windowTitleAtom);
    if (title !== window.getTitle()) window.setTitle(title);
  });
  apply();
  return desktopStore.sub(windowTitleAtom, apply);
}
