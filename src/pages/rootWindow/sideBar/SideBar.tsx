/*
 * Renders the side bar: the workspaces in their reordered sequence, followed by a button for
 * adding an account. The selected servers pass through the reordering hook, which returns the
 * order to show, the dragged id and the handlers for the whole bar. Names and shortcut numbers are
 * then worked out from that order for each button. When collapsed but still rendered, the bar is
 * inert, so it takes neither clicks nor focus.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { PlusIcon } from "../../kit/icons.tsx";
import { showAccountScreen } from "../pageDispatch.ts";
import { useServersWithSelection } from "../serverSelection.ts";
import { ServerButton } from "./ServerButton.tsx";
import { SideBarToggle } from "./SideBarToggle.tsx";
import { useServerReordering } from "./useServerReordering.ts";
import { useSideBarVisibility } from "./useSideBarVisibility.ts";
import { getDisplayName, nameWithAccount } from "./workspaceNames.ts";

/**
 * Indexes 0 to 8 get the numbers 1 to 9, and later workspaces get none.
 */
const WORKSPACES_WITH_SHORTCUT = 9;

export function SideBar() {
  const { shouldRender, isExpanded, isAuthChromeActive } = useSideBarVisibility();
  const { sortedServers, draggedServerId, handlers } = useServerReordering(useServersWithSelection());
  // This return must stay below the hooks, because React needs the same hooks to run on each
  // render.
  if (!shouldRender) return null;

  const { platform } = desktopProcess;
  // Finds names that occur more than once. If two workspaces are both called "Docs", each is named
  // with its account, while a unique name is shown as it is.
  const serversByName = Map.groupBy(sortedServers, getDisplayName);
  return (
    <nav className="side-bar" inert={!isExpanded} {...handlers}>
      <div className="rail">
        {(platform === "darwin" || platform === "win32") && (
          <div className="side-bar-band">{platform === "win32" && isExpanded && <SideBarToggle />}</div>
        )}
        <ul aria-label={t("sidebar.workspaces")}>
          {sortedServers.map((server, index) => {
            const id = getServerId(server);
            // Must be computed as in the grouping above, since the lookup below relies on finding
            // a group for this title.
            const title = getDisplayName(server);
            return (
              <ServerButton
                key={id}
                id={id}
                url={server.url}
                {...(serversByName.get(title)!.length > 1 ? nameWithAccount(server) : { title })}
                shortcutNumber={index < WORKSPACES_WITH_SHORTCUT ? index + 1 : undefined}
                isSelected={server.selected}
                favicon={server.logoUrl || server.favicon}
                badge={server.badge}
                showUnreadIndicator={!isAuthChromeActive}
                userLoggedIn={server.userLoggedIn}
                isDragged={id === draggedServerId}
              />
            );
          })}
        </ul>
        <button
          type="button"
          className="add-workspace"
          aria-label={t("sidebar.addAccount")}
          title={t("sidebar.addAccount")}
          onClick={showAccountScreen}
        >
          <PlusIcon />
        </button>
      </div>
    </nav>
  );
}
