/*
 * Answers a page's "context-menu" event with a native menu at the place of the click. The listener
 * drops the request if a dialog covers the window or the page has no live view, and otherwise has
 * the menu built from the event's parameters. The groups of items come from separate template
 * functions that share one target and are joined in a fixed order. The look-up and spelling groups
 * are either empty or end with their own separator, so they can be left out without a trace.
 */
import {
  type BrowserWindow,
  type ContextMenuParams,
  Menu,
  type MenuItemConstructorOptions,
  type WebContents,
} from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { openWorkspaceFindBar } from "../../serverView/findBar/findInPage.ts";
import { getViewBounds } from "../../serverView/views/placement/viewPlacement.ts";
import { findLiveEntryByContentsId } from "../../serverView/views/registry.ts";
import { isDeveloperModeEnabledAtom } from "../../state/settings/settings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { getDownloadMenuItems } from "../downloads/workspaceDownloads.ts";
import { type ContextMenuTarget, withLiveContents } from "./contextMenuTarget.ts";
import { createImageMenuTemplate, createLinkMenuTemplate } from "./linkMenuItems.ts";
import {
  createDefaultMenuTemplate,
  createLookUpTemplate,
  createSpellingSuggestionsTemplate,
} from "./textMenuItems.ts";

export function installWorkspaceContextMenu(page: WebContents, rootWindow: BrowserWindow): void {
  page.on("context-menu", (event, params) => {
    // Comes before the checks, so the event is cancelled even when no menu follows.
    event.preventDefault();
    if (isModalOverlayBlockingInput() || rootWindow.isDestroyed()) return;
    const view = findLiveEntryByContentsId(page.id)?.view;
    if (!view) return;
    // Without a position the menu would open at the mouse pointer, also if a key or a touch has asked for it.
    const { x, y } = getViewBounds(view);
    // The event's position is relative to the page, while `popup` expects one relative to the
    // window. For a view at (72, 40), a click at (10, 20) opens the menu at (82, 60).
    createPopupMenuForServerView(rootWindow, page, params).popup({
      window: rootWindow,
      x: x + params.x,
      y: y + params.y,
      sourceType: params.menuSourceType,
    });
  });
}

export function createPopupMenuForServerView(
  rootWindow: BrowserWindow,
  page: WebContents,
  params: ContextMenuParams,
): Menu {
  const target = { rootWindow, page, params };
  return Menu.buildFromTemplate([
    ...createLookUpTemplate(target),
    ...createSpellingSuggestionsTemplate(target),
    ...createImageMenuTemplate(target),
    ...createLinkMenuTemplate(target),
    ...createDefaultMenuTemplate(target),
    ...createPageMenuTemplate(target),
  ]);
}

function createPageMenuTemplate({ page, params }: ContextMenuTarget): MenuItemConstructorOptions[] {
  const items: MenuItemConstructorOptions[] = [
    { type: "separator" },
    { label: t("contextMenu.findInPage"), click: withLiveContents(page, () => openWorkspaceFindBar(page)) },
  ];
  // Read anew for each menu, so the submenu shows the downloads as they were when it was built.
  // With none, the entry is left out.
  const downloads = getDownloadMenuItems();
  if (downloads.length > 0) items.push({ label: t("contextMenu.downloads"), submenu: downloads });
  if (desktopStore.get(isDeveloperModeEnabledAtom)) {
    // Takes the position within the page as it is, without the view's offset that `popup` needs.
    const inspect = withLiveContents(page, () => page.inspectElement(params.x, params.y));
    items.push({ type: "separator" }, { label: t("contextMenu.inspect"), click: inspect });
  }
  return items;
}
