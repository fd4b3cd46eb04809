/*
 * Renders the scrollable row of tabs and the button that adds one, and keeps scroll position and
 * tab widths in step with the tab list. React renders the tabs, while scrolling, edge updates and
 * width freezing work on the DOM elements through the helpers of `tabStripLayout`. A mouse close
 * freezes the widths first; they are released when the pointer leaves the area, or after a delay
 * if the tab is still there.
 */
import { type MouseEvent, memo, useEffect, useRef } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { ServerTab } from "../../../servers/server.shared.ts";
import { CloseIcon, PlusIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../../kit/invokeMain.ts";
import { isMouseClick } from "../../kit/mouseClick.ts";
import { addTab, closeTab, returnFocusAfterMenu, returnFocusToPage, showTab } from "../tabCommands.ts";
import { useFocusHandover } from "../useFocusHandover.ts";
import { ChromeButton } from "./ChromeButton.tsx";
import { formatTabShortcut, getTabDisplayTitle, tabShortcutNumber } from "./tabNames.ts";
import {
  freezeTabWidths,
  releaseTabWidths,
  scrollTabStrip,
  scrollTabStripByWheel,
  updateTabStripEdges,
} from "./tabStripLayout.ts";

const logger = createLogger("ui/TabBar");

const MIDDLE_BUTTON = 1;
/**
 * Time after a close request at which a tab that is still mounted counts as not closed and the
 * frozen widths are given back.
 */
const REFUSED_CLOSE_CHECK_MS = 400;

interface TabStripProps {
  readonly serverId: string;
  readonly serverUrl: string;
  readonly tabs: readonly ServerTab[];
  readonly activeTabId: string;
}

export function TabStrip({ serverId, serverUrl, tabs, activeTabId }: TabStripProps) {
  const stripRef = useRef<HTMLDivElement>(null);
  // False until the first scroll, so that a newly mounted strip jumps to its position and just
  // later changes are animated.
  const hasScrolled = useRef(false);
  const count = tabs.length;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the active tab is found in the DOM
  useEffect(() => {
    scrollTabStrip(stripRef.current!, { smooth: hasScrolled.current && count > 0 });
    hasScrolled.current = true;
  }, [activeTabId, count]);

  useEffect(() => {
    const strip = stripRef.current!;
    // The parent also holds the new-tab button, so moving the pointer from the strip to that
    // button doesn't release frozen widths.
    const area = strip.parentElement!;
    const observer = new ResizeObserver(() => scrollTabStrip(strip, { smooth: false }));
    observer.observe(strip);
    // Not `onWheel`, whose listener is passive.
    const onWheel = (event: WheelEvent) => scrollTabStripByWheel(strip, event);
    strip.addEventListener("wheel", onWheel, { passive: false });
    // Not `onPointerLeave`, which React misses when the hovered tab has been removed.
    const onLeave = () => releaseTabWidths(strip);
    area.addEventListener("pointerleave", onLeave);
    return () => {
      observer.disconnect();
      strip.removeEventListener("wheel", onWheel);
      area.removeEventListener("pointerleave", onLeave);
    };
  }, []);

  return (
    <div className="tab-area">
      <div
        ref={stripRef}
        className="tab-strip"
        onScroll={(event) => updateTabStripEdges(event.currentTarget)}
      >
        {tabs.map((tab, index) => (
          <Tab
            key={tab.id}
            serverId={serverId}
            tab={tab}
            isActive={tab.id === activeTabId}
            shortcutNumber={tabShortcutNumber(index, count)}
          />
        ))}
      </div>
      <ChromeButton
        label={t("sidebar.newTab")}
        hint={formatTabShortcut("T")}
        onClick={() => addTab(serverId, serverUrl)}
      >
        <PlusIcon />
      </ChromeButton>
    </div>
  );
}

interface TabProps {
  readonly serverId: string;
  readonly tab: ServerTab;
  readonly isActive: boolean;
  readonly shortcutNumber: number | undefined;
}

/**
 * Memoized, so a tab whose props are unchanged skips the strip's re-render, for instance when two
 * other tabs swap the active state.
 */
const Tab = memo(function Tab({ serverId, tab, isActive, shortcutNumber }: TabProps) {
  const element = useRef<HTMLDivElement>(null);
  const view = { serverId, tabId: tab.id };
  const title = getTabDisplayTitle(tab, t("workspace.loading.tabTitle"));

  useFocusHandover(element);

  const close = async (event: MouseEvent) => {
    event.stopPropagation();
    // Read before the wait, because React clears the ref once the tab is removed and the strip
    // could then no longer be reached through it.
    const strip = element.current?.parentElement;
    const isMouse = isMouseClick(event);
    // Freezing has to come before the close, while this tab is still part of the layout. A
    // keyboard close skips it, since the pointer may not be over the area and so may never leave
    // it.
    if (isMouse && strip) freezeTabWidths(strip, element.current!);
    await closeTab(view);
    if (isMouse) returnFocusToPage();
    // A ref that is still set after the delay means the tab survived, for instance because the
    // close was refused, so the widths are released here. If the tab is gone, this does nothing
    // and the pointer leaving the area releases them.
    setTimeout(() => element.current && strip && releaseTabWidths(strip), REFUSED_CLOSE_CHECK_MS);
  };
  const showMenu = (event: MouseEvent) => {
    event.preventDefault();
    // A key opens the menu too, wherever the mouse pointer is.
    const anchor = { x: event.clientX, y: event.clientY };
    invokeMain("server-view/show-tab-context-menu", view, anchor).then(returnFocusAfterMenu, (error) =>
      logger.warn("Failed to show tab context menu:", error),
    );
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the inner buttons provide keyboard access
    <div
      ref={element}
      className="tab"
      data-active={isActive}
      // On Windows a middle press in a scrollable strip would start auto-scrolling instead of a click.
      onMouseDown={(event) => event.button === MIDDLE_BUTTON && event.preventDefault()}
      onAuxClick={(event) => event.button === MIDDLE_BUTTON && close(event)}
      onContextMenu={showMenu}
    >
      <button
        type="button"
        className="tab-title own-direction"
        aria-current={isActive ? "page" : undefined}
        title={shortcutNumber ? `${title}\n${formatTabShortcut(shortcutNumber)}` : title}
        onClick={() => showTab(view)}
      >
        {title}
      </button>
      <button
        type="button"
        className="tab-close"
        aria-label={t("sidebar.item.closeTabNamed", { title })}
        title={t("sidebar.item.close")}
        onClick={close}
      >
        <CloseIcon />
      </button>
    </div>
  );
});
