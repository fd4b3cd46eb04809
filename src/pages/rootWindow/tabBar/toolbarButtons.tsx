/*
 * Renders the toolbar buttons that list, copy and reload a server's tabs. The buttons hold no tab
 * data: the tabs and ids come in as props, and a click goes to the store or, through `invokeMain`,
 * to the main process. Local state serves feedback alone, such as the copy result that falls back
 * to idle after a while.
 */
import { useEffect, useState } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "../../../servers/server.shared.ts";
import type { ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { SIDE_BAR_SERVER_RELOAD } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { CheckIcon, ChevronDownIcon, CloseIcon, LinkIcon, ReloadIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../../kit/invokeMain.ts";
import { menuItem, SEPARATOR, useMenuButton } from "../popupMenu.ts";
import { returnFocusAfterMenu, showTab } from "../tabCommands.ts";
import { ChromeButton } from "./ChromeButton.tsx";
import { getTabDisplayTitle } from "./tabNames.ts";

const copyLogger = createLogger("ui/CopyUrlButton");
const reloadLogger = createLogger("ui/ReloadButton");

/**
 * Shares the menu's ids with the tabs, so it must differ from every tab id: `choose` takes any
 * other id for a tab.
 */
const CLOSE_ALL_TABS = "__close-all-tabs__";

const TABS_MENU_LOG = {
  logger: createLogger("ui/TabsMenuButton"),
  showFailed: "Failed to show workspace tabs:",
  actionFailed: "Failed to show workspace tabs:",
};

interface TabsMenuButtonProps {
  readonly serverId: string;
  readonly tabs: readonly ServerTab[];
  readonly activeTabId: string;
}

export function TabsMenuButton({ serverId, tabs, activeTabId }: TabsMenuButtonProps) {
  const choice = (id: string, label: string) =>
    menuItem(id, label, { radio: true, checked: id === activeTabId });
  const open = useMenuButton(
    () => ({
      items: [
        choice(HOME_TAB_ID, t("sidebar.home")),
        SEPARATOR,
        ...tabs.map((tab) => choice(tab.id, getTabDisplayTitle(tab, t("workspace.loading.tabTitle")))),
        SEPARATOR,
        menuItem(CLOSE_ALL_TABS, t("sidebar.item.closeAllTabs")),
      ],
      async choose(id) {
        // `showTab` also focuses the chosen page, so this path needs no return of the focus.
        if (id !== CLOSE_ALL_TABS) return showTab({ serverId, tabId: id });
        await invokeMain("wcv/close-tabs", { serverId });
        // Without tabs, this button has gone too.
        returnFocusAfterMenu();
      },
    }),
    TABS_MENU_LOG,
  );
  return (
    <ChromeButton label={t("sidebar.showTabs")} opensMenu onClick={open}>
      <ChevronDownIcon />
    </ChromeButton>
  );
}

/**
 * A `resetMs` of 0 keeps a state until `copy` changes it. The tone also controls the announcement:
 * with "default", the status text stays empty.
 */
const COPY_STATES = {
  idle: { label: "sidebar.item.copyLink", tone: "default", glyph: <LinkIcon />, resetMs: 0 },
  pending: {
    label: "sidebar.item.copyingCurrentUrl",
    tone: "default",
    glyph: <span className="spinner" />,
    resetMs: 0,
  },
  success: { label: "sidebar.item.currentUrlCopied", tone: "success", glyph: <CheckIcon />, resetMs: 1500 },
  error: { label: "sidebar.item.copyCurrentUrlFailed", tone: "danger", glyph: <CloseIcon />, resetMs: 2500 },
} as const;

/** Give it the tab's id as its key, so that a late answer is not shown for another tab. */
export function CopyUrlButton({ serverId, tabId }: ViewIdentity) {
  const [state, setState] = useState<keyof typeof COPY_STATES>("idle");
  const { label, tone, glyph, resetMs } = COPY_STATES[state];
  const isPending = state === "pending";

  // A click during the 1500 ms of `success` leads to `pending`, whose 0 runs the cleanup. Without
  // it, the old timer would set the button to `idle` while the new request still runs.
  useEffect(() => {
    if (!resetMs) return;
    const timer = setTimeout(() => setState("idle"), resetMs);
    return () => clearTimeout(timer);
  }, [resetMs]);

  const copy = async () => {
    // `aria-disabled` blocks no clicks, so this check keeps a second request from starting during
    // the first.
    if (isPending) return;
    setState("pending");
    try {
      const isCopied = await invokeMain("wcv/copy-url", { serverId, tabId });
      if (!isCopied) copyLogger.warn("Active workspace URL was unavailable");
      setState(isCopied ? "success" : "error");
    } catch (error) {
      copyLogger.warn("Failed to copy active workspace URL:", error);
      setState("error");
    }
  };
  // The status element stays in place while its text changes, because screen readers may miss a
  // live region that is inserted together with its text.
  return (
    <>
      <ChromeButton
        label={t(label)}
        title={t(state === "error" ? label : COPY_STATES.idle.label)}
        tone={tone}
        aria-busy={isPending}
        aria-disabled={isPending}
        onClick={copy}
      >
        {glyph}
      </ChromeButton>
      <span className="visually-hidden" role="status">
        {tone !== "default" && t(label)}
      </span>
    </>
  );
}

export function ReloadButton({ serverId, tabId }: ViewIdentity) {
  const [clicks, setClicks] = useState(0);
  const reload = () => {
    // A counter, not a flag, so that a second click (1 to 2) changes the key as well. At 0 the
    // glyph rests, so the button does not spin when it first appears.
    setClicks(clicks + 1);
    if (tabId === HOME_TAB_ID) {
      dispatch({ type: SIDE_BAR_SERVER_RELOAD, payload: serverId });
      return;
    }
    // The spin does not wait for this answer; a failure is only logged.
    invokeMain("wcv/reload", { serverId, tabId }).catch((error) =>
      reloadLogger.warn("Failed to reload active tab:", error),
    );
  };
  return (
    <ChromeButton label={t("sidebar.item.reload")} onClick={reload}>
      {/* A new key restarts the animation. */}
      <span key={clicks} className="reload-glyph" data-spinning={clicks > 0}>
        <ReloadIcon />
      </span>
    </ChromeButton>
  );
}
