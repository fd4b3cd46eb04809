import { type MouseEvent, memo, type ReactNode, useEffect, useRef, useState } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { HOME_TAB_ID, type Server, type ServerTab } from "../../../servers/server.shared.ts";
import { getActiveTabId } from "../../../servers/workspaceTabs.shared.ts";
import { isSideBarEnabledAtom, setIsSideBarEnabled } from "../../../state/settings/settings.shared.ts";
import {
  CheckIcon,
  ChevronDownIcon,
  CloseIcon,
  HomeIcon,
  LinkIcon,
  PlusIcon,
  ReloadIcon,
  SideBarIcon,
} from "../../kit/icons.tsx";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { invokeMain } from "../invokeMain.ts";
import { addTab, closeTab, reloadTab, showTab } from "../tabCommands.ts";
import { ChromeButton } from "./ChromeButton.tsx";
import { TopBarMenu } from "./TopBarMenu.tsx";
import { getTabDisplayTitle, tabShortcutNumber } from "./tabNames.ts";

const logger = createLogger("ui/TabBar");

const CLOSE_ALL_TABS = "__close-all-tabs__";

interface TabBarProps {
  readonly serverId: string;
  readonly server: Server;
}

export function TabBar({ serverId, server }: TabBarProps) {
  const tabs = server.tabs ?? [];
  const activeTabId = getActiveTabId(tabs);
  const isSideBarShown = useAtomValue(isSideBarEnabledAtom);
  const shortcutPrefix = desktopProcess.platform === "darwin" ? "⌘" : "Ctrl+";
  const show = (tabId: string) => showTab({ serverId, tabId });

  return (
    <header className="tab-bar">
      <ChromeButton
        label={t(isSideBarShown ? "sidebar.hide" : "sidebar.show")}
        onClick={() => setIsSideBarEnabled(!isSideBarShown)}
      >
        <SideBarIcon />
      </ChromeButton>
      <ChromeButton
        label={t("sidebar.home")}
        hint={`${shortcutPrefix}1`}
        isCurrent={activeTabId === HOME_TAB_ID}
        onClick={() => show(HOME_TAB_ID)}
      >
        <HomeIcon />
      </ChromeButton>
      <TabStrip activeTabId={activeTabId} count={tabs.length}>
        {tabs.map((tab, index) => {
          const number = tabShortcutNumber(index, tabs.length);
          return (
            <Tab
              key={tab.id}
              serverId={serverId}
              tab={tab}
              isActive={tab.id === activeTabId}
              hint={number && `${shortcutPrefix}${number}`}
            />
          );
        })}
        <div className="new-tab">
          <ChromeButton
            label={t("sidebar.newTab")}
            hint={`${shortcutPrefix}T`}
            onClick={() => addTab(serverId, server.url)}
          >
            <PlusIcon />
          </ChromeButton>
        </div>
      </TabStrip>
      <div className="toolbar">
        {tabs.length > 0 && (
          <ChromeButton
            label={t("sidebar.showTabs")}
            opensMenu
            onClick={(event) => void showTabsMenu(event, serverId, tabs, activeTabId, show)}
          >
            <ChevronDownIcon />
          </ChromeButton>
        )}
        <CopyUrlButton key={activeTabId} serverId={serverId} tabId={activeTabId} />
        <ChromeButton
          label={t("sidebar.item.reload")}
          onClick={() => reloadTab({ serverId, tabId: activeTabId })}
        >
          <ReloadIcon />
        </ChromeButton>
        <TopBarMenu />
      </div>
    </header>
  );
}

interface TabStripProps {
  readonly activeTabId: string;
  readonly count: number;
  readonly children: ReactNode;
}

/** Scrolls the active tab into view and maps vertical wheel movement to horizontal scrolling. */
function TabStrip({ activeTabId, count, children }: TabStripProps) {
  const strip = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (count > 0 && activeTabId !== HOME_TAB_ID) {
      strip.current
        ?.querySelector("[data-active=true]")
        ?.scrollIntoView({ inline: "nearest", block: "nearest" });
    }
  }, [activeTabId, count]);

  return (
    <div
      ref={strip}
      className="tab-strip"
      onWheel={({ currentTarget, deltaX, deltaY }) => {
        if (Math.abs(deltaY) > Math.abs(deltaX)) currentTarget.scrollLeft += deltaY;
      }}
    >
      {children}
    </div>
  );
}

interface TabProps {
  readonly serverId: string;
  readonly tab: ServerTab;
  readonly isActive: boolean;
  readonly hint?: string | 0;
}

const Tab = memo(function Tab({ serverId, tab, isActive, hint }: TabProps) {
  const title = getTabDisplayTitle(tab, t("workspace.loading.tabTitle"));
  const close = (event: MouseEvent) => {
    event.stopPropagation();
    closeTab({ serverId, tabId: tab.id });
  };
  const showMenu = (event: MouseEvent) => {
    event.preventDefault();
    invokeMain("server-view/show-tab-context-menu", { serverId, tabId: tab.id }).catch((error) =>
      logger.warn("Failed to show tab context menu:", error),
    );
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the inner buttons provide keyboard access
    <div
      className="tab"
      data-active={isActive}
      onAuxClick={(event) => event.button === 1 && close(event)}
      onContextMenu={showMenu}
    >
      <button
        type="button"
        className="tab-title"
        aria-current={isActive ? "page" : undefined}
        title={hint ? `${title}\n${hint}` : title}
        onClick={() => showTab({ serverId, tabId: tab.id })}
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

const COPY_ICON = { idle: <LinkIcon />, success: <CheckIcon />, danger: <CloseIcon /> };
const COPY_RESULT_SHOWN_MS = { success: 1500, danger: 2500 };

function CopyUrlButton({ serverId, tabId }: { readonly serverId: string; readonly tabId: string }) {
  const [tone, setTone] = useState<"success" | "danger">();

  useEffect(() => {
    if (!tone) return;
    const timer = setTimeout(() => setTone(undefined), COPY_RESULT_SHOWN_MS[tone]);
    return () => clearTimeout(timer);
  }, [tone]);

  const copy = async () => {
    try {
      setTone((await invokeMain("wcv/copy-url", { serverId, tabId })) ? "success" : "danger");
    } catch (error) {
      logger.warn("Failed to copy active workspace URL:", error);
      setTone("danger");
    }
  };
  const label = {
    success: t("sidebar.item.currentUrlCopied"),
    danger: t("sidebar.item.copyCurrentUrlFailed"),
  };
  return (
    <>
      <ChromeButton label={tone ? label[tone] : t("sidebar.item.copyLink")} tone={tone} onClick={copy}>
        {COPY_ICON[tone ?? "idle"]}
      </ChromeButton>
      <span className="announcement" role="status">
        {tone && label[tone]}
      </span>
    </>
  );
}

async function showTabsMenu(
  { currentTarget }: MouseEvent<HTMLButtonElement>,
  serverId: string,
  tabs: readonly ServerTab[],
  activeTabId: string,
  show: (tabId: string) => void,
): Promise<void> {
  const { left, bottom } = currentTarget.getBoundingClientRect();
  const choice = (id: string, label: string) => ({
    type: "item" as const,
    id,
    label: label.slice(0, 200),
    radio: true,
    checked: id === activeTabId,
  });
  const chosen = await invokeMain("chrome-bar/show-popup-menu", {
    items: [
      choice(HOME_TAB_ID, t("sidebar.home")),
      { type: "separator" },
      ...tabs.map((tab) => choice(tab.id, getTabDisplayTitle(tab, t("workspace.loading.tabTitle")))),
      { type: "separator" },
      { type: "item", id: CLOSE_ALL_TABS, label: t("sidebar.item.closeAllTabs") },
    ],
    anchor: { x: left, y: bottom },
  });
  if (chosen === CLOSE_ALL_TABS) await invokeMain("wcv/close-tabs", { serverId });
  else if (chosen) show(chosen);
}
