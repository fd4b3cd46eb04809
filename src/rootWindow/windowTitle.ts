import { app, type BrowserWindow } from "electron";
import { atom } from "jotai/vanilla";
import type { Undo } from "../lang/undo.shared.ts";
import { toTabTitle } from "../servers/workspaceTabs.shared.ts";
import { currentServerAtom } from "../state/settings/currentView.shared.ts";
import { isTrayIconEnabledAtom } from "../state/settings/settings.shared.ts";
import { selectGlobalBadge } from "../store/servers/globalBadge.shared.ts";
import { desktopStore, rootStateAtom } from "../store/store.shared.ts";
import { guardWindowUpdate } from "./guardWindowUpdate.ts";

const windowTitleAtom = atom((get) => {
  const server = get(currentServerAtom);
  const title = toTabTitle(server?.pageTitle ?? "") || server?.title || app.getName();
  // Elsewhere the dock, the launcher or the tray icon tells what is unread.
  const showsBadge = process.platform === "win32" && !get(isTrayIconEnabledAtom);
  const badge = showsBadge && selectGlobalBadge(get(rootStateAtom));
  return badge ? `(${badge}) ${title}` : title;
});

/** Names the window after what it shows, for the task bar and the list of windows. */
export function followWorkspaceTitle(window: BrowserWindow): Undo {
  const apply = guardWindowUpdate(window, () => {
    const title = desktopStore.get(windowTitleAtom);
    if (title !== window.getTitle()) window.setTitle(title);
  });
  apply();
  return desktopStore.sub(windowTitleAtom, apply);
}
