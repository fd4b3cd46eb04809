import type { Undo } from "../../lang/undo.shared.ts";
import { HOME_TAB_ID, type Server } from "../../servers/server.shared.ts";
import { findServerById } from "../../servers/serverIdentity.shared.ts";
import type { ViewIdentity } from "../../servers/viewKey.shared.ts";
import { watch } from "../../store/store.shared.ts";
import { getActiveKey } from "../../workspaceContents/workspaceContents.ts";
import { unexpectedRecoveries } from "./recoveryState.ts";
import { views } from "./registry.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

/**
 * The root window's page unmounts the view of a tab that is closed. After a reload it knows only those that it has
 * shown since: the others would live on unseen, with whatever they play or record.
 */
export function unmountViewsOfClosedTabs(): Undo {
  return watch(
    ({ servers }) => servers,
    (servers, serversBefore = []) => {
      for (const [key, view] of [...views, ...unexpectedRecoveries]) {
        const isClosed = !hasTab(servers, view) && hasTab(serversBefore, view);
        // The shown one is left to the page, which has the next one to put in its place.
        if (isClosed && key !== getActiveKey()) unmountServerWebContentsView(view);
      }
    },
  );
}

function hasTab(servers: readonly Server[], { serverId, tabId }: ViewIdentity): boolean {
  const server = findServerById(servers, serverId);
  return (
    server !== undefined && (tabId === HOME_TAB_ID || (server.tabs ?? []).some(({ id }) => id === tabId))
  );
}
