import type { Undo } from "../../lang/undo.shared.ts";
import { HOME_TAB_ID, type Server } from "../../servers/server.shared.ts";
import { findServerById } from "../../servers/serverIdentity.shared.ts";
import type { ViewIdentity } from "../../servers/viewKey.shared.ts";
import { watch } from "../../store/store.shared.ts";
import { discardedPages } from "./loading/discardedPages.ts";
import { unexpectedRecoveries } from "./loading/recoveryState.ts";
import { isActiveEntry, views } from "./registry.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

/**
 * The root page normally unmounts a closed tab's view, but after a reload it only knows the views it has
 * shown since. This unmounts the others, which would keep running hidden, possibly playing or recording. It also
 * forgets the URLs of discarded pages.
 */
export function unmountViewsOfClosedTabs(): Undo {
  return watch(
    ({ servers }) => servers,
    (servers, serversBefore = []) => {
      const lost = [...unexpectedRecoveries.values()].map(({ entry }) => entry);
      for (const view of [...views.values(), ...lost]) {
        const isClosed = !hasTab(servers, view) && hasTab(serversBefore, view);
        // Leave the active view to the root page, which swaps in the next tab.
        if (isClosed && !isActiveEntry(view)) unmountServerWebContentsView(view);
      }
      for (const [key, page] of discardedPages) {
        if (!hasTab(servers, page)) discardedPages.delete(key);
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
