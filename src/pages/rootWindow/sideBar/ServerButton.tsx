/*
 * Renders one workspace of the side bar as a list item with a logo button, an optional status
 * badge and an optional account label. Clicks and context menus are handled on the item, so they
 * also work on the badges, while hovering or focusing the inner button preconnects. A click first
 * selects the workspace and then returns the focus to the page. The badge and the tooltip are both
 * derived from the same props on each render.
 */
import { type MouseEvent, memo, useEffect, useRef } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { selectWorkspace } from "../pageDispatch.ts";
import { returnFocusToPage } from "../tabCommands.ts";
import { useFocusHandover } from "../useFocusHandover.ts";
import { ServerLogo } from "./ServerLogo.tsx";
import { showServerMenu } from "./serverMenu.ts";
import { formatServerBadge, getAccountBadgeHue } from "./workspaceNames.ts";

interface ServerButtonProps extends Pick<Server, "url" | "favicon" | "badge" | "userLoggedIn"> {
  readonly id: string;
  readonly title: string;
  readonly accountBadgeLabel?: string;
  /**
   * Undefined leaves the shortcut out of the description.
   */
  readonly shortcutNumber: number | undefined;
  readonly isSelected: boolean;
  readonly showUnreadIndicator: boolean;
  readonly isDragged: boolean;
}

/**
 * `memo` compares props shallowly, so an unchanged item is skipped when the list renders again. A
 * prop that is a new object or function on each render would defeat this.
 */
export const ServerButton = memo(function ServerButton(props: ServerButtonProps) {
  const { id, title, accountBadgeLabel, isSelected } = props;
  const badgeText = formatServerBadge(props);
  // The badges are hidden from assistive technology, so this text has to carry the unread and
  // sign-in state. It serves as both the label and the tooltip.
  const description = describe(props);
  const item = useRef<HTMLLIElement>(null);
  useFocusHandover(item);

  // A shortcut or a link can select a workspace that is scrolled out of view.
  useEffect(() => {
    // "nearest" scrolls no further than needed and leaves the list still if the item is already in
    // view.
    if (isSelected) item.current?.scrollIntoView({ block: "nearest" });
  }, [isSelected]);

  // Preconnect on hover or focus so that a click loads faster. A failure only loses the head start.
  const warmUp = () => {
    if (!isSelected) invokeMain("wcv/preconnect", { serverId: id }).catch(() => {});
  };
  const showMenu = (event: MouseEvent) => {
    // Suppresses the default context menu, so that only the workspace's own menu opens, at the
    // pointer position.
    event.preventDefault();
    showServerMenu(id, title, { x: event.clientX, y: event.clientY }).catch((error) => reportError(error));
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the inner button's clicks bubble up to the item
    <li
      ref={item}
      data-server-id={id}
      data-selected={isSelected}
      data-unread={props.showUnreadIndicator && Boolean(props.badge)}
      data-dragged={props.isDragged}
      onClick={() => {
        selectWorkspace(id);
        returnFocusToPage();
      }}
      onContextMenu={showMenu}
    >
      <button
        type="button"
        className="workspace-button"
        draggable
        aria-current={isSelected ? "true" : undefined}
        aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"
        aria-label={description}
        title={description}
        onPointerEnter={warmUp}
        onFocus={warmUp}
      >
        <ServerLogo source={props.favicon} title={title} url={props.url} />
      </button>
      {badgeText && (
        <span className="badge" data-tone={badgeText === "!" ? "warning" : "count"} aria-hidden="true">
          {badgeText}
        </span>
      )}
      {accountBadgeLabel && (
        <span
          className="account-badge"
          style={{ backgroundColor: getAccountBadgeHue(accountBadgeLabel) }}
          aria-hidden="true"
        >
          {accountBadgeLabel}
        </span>
      )}
    </li>
  );
});

/**
 * Builds one line per fact and drops those that do not apply. On Windows, a workspace "Docs" with
 * shortcut 2 and badge 3 gives "Docs (Ctrl+Shift+2)" and, below it, the unread message for a count
 * of 3. An undefined `userLoggedIn` adds nothing, because only an explicit false counts as signed
 * out.
 */
function describe({ title, shortcutNumber, badge, userLoggedIn }: ServerButtonProps): string {
  const keys = desktopProcess.platform === "darwin" ? "⌥⌘" : "Ctrl+Shift+";
  // A badge can also be a string such as "•", which has no count and gets its own line below.
  const count = typeof badge === "number" ? badge : 0;
  return [
    shortcutNumber ? `${title} (${keys}${shortcutNumber})` : title,
    count > 0 && t("sidebar.tooltips.unreadMessage", { count }),
    badge === "•" && t("sidebar.tooltips.unreadActivity"),
    userLoggedIn === false && t("sidebar.tooltips.userNotLoggedIn"),
  ]
    .filter(Boolean)
    .join("\n");
}
