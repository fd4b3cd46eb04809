/*
 * Lays out the top bar of one server's workspace: side bar toggle, home button, tab strip, the
 * caller's status content and the toolbar. The active tab id is derived once from `tabs` and
 * handed down, so the strip, the home button and the toolbar buttons agree on which tab they act
 * on. Clicking home goes through the same `showTab` command as the strip's tabs.
 */
import type { ReactNode } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { supportsExternalMeetingTranscription } from "../../../platform/meetingSupport.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "../../../servers/server.shared.ts";
import { getActiveTabId } from "../../../servers/workspaceTabs.shared.ts";
import { isSideBarEnabledAtom } from "../../../state/settings/settings.shared.ts";
import { HomeIcon } from "../../kit/icons.tsx";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { SideBarToggle } from "../sideBar/SideBarToggle.tsx";
import { showTab } from "../tabCommands.ts";
import { ChromeButton } from "./ChromeButton.tsx";
import { TabStrip } from "./TabStrip.tsx";
import { TopBarMenu } from "./TopBarMenu.tsx";
import { TranscriptionToolbarButton } from "./TranscriptionToolbarButton.tsx";
import { formatTabShortcut } from "./tabNames.ts";
import { CopyUrlButton, ReloadButton, TabsMenuButton } from "./toolbarButtons.tsx";

interface TabBarProps {
  readonly serverId: string;
  readonly serverUrl: string;
  readonly tabs: readonly ServerTab[];
  /** The workspace's status, shown before the toolbar. */
  readonly children?: ReactNode;
}

export function TabBar({ serverId, serverUrl, tabs, children }: TabBarProps) {
  const activeTabId = getActiveTabId(tabs);
  const isHomeActive = activeTabId === HOME_TAB_ID;
  // The toggle is left out here just on Windows while the side bar is enabled; on other platforms
  // it stays, whatever the setting.
  const isToggleInRail = useAtomValue(isSideBarEnabledAtom) && desktopProcess.platform === "win32";

  // The key on the copy button remounts it when the active tab changes, so that state held for one
  // tab doesn't carry over to the next.
  return (
    <header className="tab-bar">
      {!isToggleInRail && <SideBarToggle />}
      <ChromeButton
        label={t("sidebar.home")}
        hint={formatTabShortcut(1)}
        isCurrent={isHomeActive}
        onClick={() => showTab({ serverId, tabId: HOME_TAB_ID })}
      >
        <HomeIcon isFilled={isHomeActive} />
      </ChromeButton>
      <TabStrip serverId={serverId} serverUrl={serverUrl} tabs={tabs} activeTabId={activeTabId} />
      {children}
      <div className="toolbar">
        {tabs.length > 0 && <TabsMenuButton serverId={serverId} tabs={tabs} activeTabId={activeTabId} />}
        {supportsExternalMeetingTranscription(desktopProcess.platform) && <TranscriptionToolbarButton />}
        <CopyUrlButton key={activeTabId} serverId={serverId} tabId={activeTabId} />
        <ReloadButton serverId={serverId} tabId={activeTabId} />
        <TopBarMenu />
      </div>
    </header>
  );
}
