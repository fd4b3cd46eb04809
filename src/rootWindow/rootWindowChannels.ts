/*
 * Connects the root window's page to the workspace views, tab commands, native menus and error
 * boxes of the main process. Registering first sets the host window for the views, then adds one
 * handler per channel, and returns a function that removes them all. Every handler is registered
 * with the root-window-only rule. Most pass the request straight on, but activation is first
 * compared with the selected workspace in the store, and the menu handler answers only when its
 * menu closes.
 */
import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";
import type { DesktopIpcArgs } from "../ipc/contracts.shared.ts";
import { handle, rootWindowOnly } from "../ipc/handle.ts";
import { getServerId } from "../servers/serverIdentity.shared.ts";
import type { ViewIdentity } from "../serverView/viewKey.shared.ts";
import {
  copyTabUrl,
  popupTabContextMenu,
  requestReload,
  requestWorkspaceTabClose,
  requestWorkspaceTabsClose,
} from "../serverView/workspaceTabs.ts";
import {
  focusServerWebContentsView,
  hideAllServerWebContentsViews,
  mountServerWebContentsView,
  navigateServerWebContentsView,
  setActiveServerWebContentsView,
  setServerWebContentsViewBounds,
  unmountServerWebContentsView,
} from "../serverView/workspaceViews.ts";
import { currentServerAtom } from "../state/currentView.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { warnAboutChromeBarFailure } from "../ui/messageBoxes.ts";
import { setWebContentsViewHostWindow } from "./hostWindow.ts";

/** The page may be a step behind: what it shows must still be the selected workspace. */
function activate(identity: ViewIdentity): boolean {
  // Read from the store at the time of the request, because the selection may have changed since
  // the page sent it.
  const selected = desktopStore.get(currentServerAtom);
  // With nothing selected, all views are hidden. If another workspace is selected, the request is
  // ignored and the views stay as they are. Both cases return false.
  if (!selected) hideAllServerWebContentsViews();
  else if (getServerId(selected) === identity.serverId) return setActiveServerWebContentsView(identity);
  return false;
}

type PopupMenuRequest = DesktopIpcArgs<"chrome-bar/show-popup-menu">[0];

/** In a native menu, a single "&" marks the access key instead of being seen. */
function toMenuLabel(text: string): string {
  // "R&D" becomes "R&&D", which the menu shows as "R&D".
  return text.replaceAll("&", "&&");
}

/**
 * Shows a native menu at the anchor and resolves to the id of the chosen item, or to null if the
 * menu closes without a choice.
 */
function popupChromeBarMenu(
  window: BrowserWindow,
  { items, anchor }: PopupMenuRequest,
): Promise<string | null> {
  return new Promise((resolve) => {
    let chosen: string | null = null;
    const template = items.map((item): MenuItemConstructorOptions => {
      if (item.type === "separator") return { type: "separator" };
      // A header is a disabled item, so it can be read but not chosen.
      if (item.type === "header") return { label: toMenuLabel(item.label), enabled: false };
      // Only a missing value makes a plain item. An item with checked set to false is still a
      // checkbox or radio item, shown without its mark.
      const isCheckable = item.checked !== undefined;
      return {
        type: isCheckable ? (item.radio ? "radio" : "checkbox") : "normal",
        label: toMenuLabel(item.label),
        enabled: item.enabled ?? true,
        checked: item.checked,
        // Only notes the choice. The promise resolves in the popup's callback, with whatever has
        // been noted by then, so the click has to come first.
        click: () => {
          chosen = item.id;
        },
      };
    });
    // The anchor may have fractions, so it is rounded to whole pixels. Without an anchor no
    // position is passed, and the menu opens at the mouse pointer.
    const place = anchor ? { x: Math.round(anchor.x), y: Math.round(anchor.y) } : {};
    Menu.buildFromTemplate(template).popup({ window, ...place, callback: () => resolve(chosen) });
  });
}

/** What the root window's page may ask for. Returns the undo. */
export function registerRootWindowIpcHandlers(window: BrowserWindow): () => void {
  // Set before the handlers exist, so that no mount request can be handled ahead of it.
  setWebContentsViewHostWindow(window);
  const undos = [
    handle(
      "wcv/mount",
      (_sender, request) => {
        // Activation is tried only for a view that was mounted. The page is told whether the mount
        // worked, not whether the view became active, which can fail if the selection has moved
        // on.
        const mounted = mountServerWebContentsView(request);
        if (mounted && request.activate) activate(request);
        return mounted;
      },
      rootWindowOnly,
    ),
    handle("wcv/unmount", (_sender, tab) => unmountServerWebContentsView(tab), rootWindowOnly),
    handle(
      "wcv/set-bounds",
      (_sender, { bounds, ...tab }) => setServerWebContentsViewBounds(tab, bounds),
      rootWindowOnly,
    ),
    handle("wcv/hide-all", hideAllServerWebContentsViews, rootWindowOnly),
    handle("wcv/set-active", (_sender, tab) => activate(tab), rootWindowOnly),
    handle("wcv/focus", (_sender, tab) => focusServerWebContentsView(tab), rootWindowOnly),
    handle(
      "wcv/reload",
      (_sender, { ignoreCache, ...tab }) => requestReload(tab, ignoreCache),
      rootWindowOnly,
    ),
    handle("wcv/close-tab", (_sender, tab) => requestWorkspaceTabClose(tab), rootWindowOnly),
    handle(
      "wcv/close-tabs",
      (_sender, { serverId, keepTabId }) => requestWorkspaceTabsClose(serverId, keepTabId),
      rootWindowOnly,
    ),
    handle(
      "wcv/navigate",
      (_sender, { url, ...tab }) => navigateServerWebContentsView(tab, url),
      rootWindowOnly,
    ),
    handle("wcv/copy-url", (_sender, tab) => copyTabUrl(tab), rootWindowOnly),
    handle("server-view/show-tab-context-menu", (_sender, tab) => popupTabContextMenu(tab), rootWindowOnly),
    handle("chrome-bar/show-popup-menu", (_sender, menu) => popupChromeBarMenu(window, menu), rootWindowOnly),
    handle(
      "chrome-bar/show-error",
      (_sender, { title, message }) => warnAboutChromeBarFailure(window, title, message),
      rootWindowOnly,
    ),
  ];
  // Call this before registering handlers for another window, so that the old ones, which hold on
  // to this window for menus and error boxes, are gone.
  return () => {
    for (const undo of undos) undo();
  };
}
