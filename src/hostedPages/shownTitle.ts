import type { WebContents } from "electron";
import { WORKSPACE_VIEW_PAGE_TITLE_CHANGED } from "../store/actions.shared.ts";
import { dispatch } from "../store/store.shared.ts";
import { onMainFrameDocumentCommitted } from "../workspaceContents/pageState.ts";
import {
  getActiveWorkspaceTabContents,
  getServerReferenceByWebContentsId,
  isActiveWorkspaceTabContents,
} from "../workspaceContents/workspaceContents.ts";

/** The titles that documents have set. `getTitle()` would return the URL of a document without one. */
const titles = new WeakMap<WebContents, string>();

export function followPageTitle(page: WebContents): void {
  const setTitle = (title: string) => {
    titles.set(page, title);
    if (isActiveWorkspaceTabContents(page)) reportShownTitle();
  };
  onMainFrameDocumentCommitted(page, () => {
    // Chromium may keep the title of a reloaded document, and then emits no 'page-title-updated' for it.
    if (page.getTitle() !== titles.get(page)) setTitle("");
  });
  page.on("page-title-updated", (_event, title, explicitSet) => setTitle(explicitSet ? title : ""));
}

/** Dispatches the active page's title, which is used for the window title. */
export function reportShownTitle(): void {
  const page = getActiveWorkspaceTabContents();
  const serverId = page && getServerReferenceByWebContentsId(page.id);
  if (!serverId) return;
  dispatch({
    type: WORKSPACE_VIEW_PAGE_TITLE_CHANGED,
    payload: { url: serverId, pageTitle: titles.get(page) ?? "" },
  });
}
