/*
 * Builds the Workspaces menu from the store: one radio item for each workspace and a submenu for
 * hidden ones that can be restored. Clicks dispatch actions, and choosing a workspace also moves
 * the keyboard focus into its page. As that page may come on screen only later, the focus is
 * retried on a timer for a limited time. selectWorkspacesMenuInputs reduces the state to a string,
 * with which a caller can tell whether the texts and entries have changed.
 */
import { t } from "../../i18n/translate.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { toLiteralMenuLabel } from "../../platform/menuLabels.ts";
import { requestPageFocus } from "../../rootWindow/pageFocus.ts";
import type { Server } from "../../servers/server.shared.ts";
import { findServerById, getServerId } from "../../servers/serverIdentity.shared.ts";
import { selectRestorableWorkspaces } from "../../store/accounts/hiddenWorkspaces.shared.ts";
import {
  MENU_BAR_ADD_NEW_SERVER_CLICKED,
  MENU_BAR_SELECT_SERVER_CLICKED,
  SIDE_BAR_RESTORE_SERVER_CLICKED,
} from "../../store/actions.shared.ts";
import type { RootState } from "../../store/rootState.shared.ts";
import { dispatch, getState } from "../../store/store.shared.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import {
  actionItem,
  getUsableRootWindow,
  isMac,
  type MenuEntry,
  onlyIf,
  revealing,
  SEPARATOR,
  withoutUncheckedRadioGroups,
} from "./menuItems.ts";
import { getActiveTabContents, getSelectedServer } from "./pageCommands.ts";

/**
 * Accelerators end in a single digit from 1 to 9, so later workspaces get none.
 */
const WORKSPACES_WITH_ACCELERATOR = 9;
const FOCUS_RETRY_INTERVAL_MS = 25;
/**
 * 40 attempts at intervals of 25 ms make the wait last about one second.
 */
const MAX_FOCUS_ATTEMPTS = 40;

/** Everything that the menu shows of the store, as text, so that badge and tab changes compare equal. */
export function selectWorkspacesMenuInputs(state: RootState): string {
  // A field that the labels start to use must be added here too, or its change would leave the
  // string equal. The number of accounts counts because going from one to two adds the email
  // address to the restore labels.
  return JSON.stringify([
    state.servers.map((server) => [
      server.id,
      server.url,
      server.workspaceUserId,
      server.workspaceName,
      server.title,
      server.subdomain,
      server.accountEmail,
    ]),
    state.palvix.accounts.length,
    selectRestorableWorkspaces(state).map((entry) => [
      entry.serverId,
      entry.workspaceName,
      entry.accountEmail,
    ]),
  ]);
}

export function createAddAccountItem(): MenuEntry {
  return actionItem({
    id: "addNewServer",
    label: t("menus.addNewServer"),
    accelerator: "CommandOrControl+N",
    click: revealing(() => dispatch({ type: MENU_BAR_ADD_NEW_SERVER_CLICKED })),
  });
}

export function createWorkspacesMenu(): MenuEntry {
  const { servers } = getState();
  // Built before the menu so that its length can decide whether the submenu appears at all.
  const hidden = createHiddenWorkspaceItems();
  return {
    id: "workspacesMenu",
    label: t("menus.workspacesMenu"),
    submenu: [
      ...onlyIf(isMac(), createAddAccountItem(), SEPARATOR),
      ...onlyIf(servers.length > 0, ...withoutUncheckedRadioGroups(servers.map(createServerItem)), SEPARATOR),
      ...onlyIf(hidden.length > 0, {
        id: "hiddenWorkspaces",
        label: t("menus.hiddenWorkspaces"),
        submenu: hidden,
      }),
    ],
  };
}

/**
 * The click handler keeps only the id, not the `server` object, because the store may hold another
 * object for the same workspace by the time of the click.
 */
function createServerItem(server: Server, index: number): MenuEntry {
  const serverId = getServerId(server);
  const modifiers = isMac() ? "Command+Alt" : "Control+Shift";
  // Index 0 gets the digit 1 and index 8 the digit 9. At index 9 the condition is false, and
  // spreading false adds no property. The tick compares object identity, so both sides must come
  // from the same store state.
  return actionItem({
    id: serverId,
    label: getServerMenuLabel(server),
    type: "radio",
    checked: server === getSelectedServer(),
    ...(index < WORKSPACES_WITH_ACCELERATOR && { accelerator: `${modifiers}+${index + 1}` }),
    click: revealing(() => showWorkspace(serverId)),
  });
}

function getServerMenuLabel({ workspaceName, title, subdomain, url, accountEmail }: Server): string {
  // `||` also passes over empty strings, which `??` would keep. Of a host name such as "a.b.c"
  // only "a" is used, and a URL that cannot be parsed is shown whole.
  const name = workspaceName || title || subdomain || tryParseUrl(url)?.hostname.split(".")[0] || url;
  return toLiteralMenuLabel(accountEmail ? `${name} (${accountEmail})` : name);
}

function createHiddenWorkspaceItems(): MenuEntry[] {
  const state = getState();
  return selectRestorableWorkspaces(state).map(
    ({ serverId, workspaceName: workspace, accountEmail: email }) =>
      actionItem({
        id: `restore:${serverId}`,
        label: toLiteralMenuLabel(
          state.palvix.accounts.length > 1 && email
            ? t("sidebar.restoreWorkspaceWithAccount", { workspace, email })
            : workspace,
        ),
        click: revealing(() => dispatch({ type: SIDE_BAR_RESTORE_SERVER_CLICKED, payload: serverId })),
      }),
  );
}

/**
 * The workspace may have gone since the menu was built, in which case the click does nothing.
 * After a change of selection the first focus attempt waits for the timer; a workspace that is
 * already selected is tried at once, and the timer is used only if that fails.
 */
function showWorkspace(serverId: string): void {
  const server = findServerById(getState().servers, serverId);
  if (!server) return;
  if (server !== getSelectedServer()) dispatch({ type: MENU_BAR_SELECT_SERVER_CLICKED, payload: serverId });
  else if (focusVisiblePage(serverId)) return;
  focusServerWhenAvailable(serverId);
}

/** Returns false if the workspace's active tab is not on screen yet. */
function focusVisiblePage(serverId: string): boolean {
  const server = findServerById(getState().servers, serverId);
  const page = server && getActiveTabContents(server);
  if (!page || !isActiveWorkspaceTabContents(page)) return false;
  requestPageFocus(page);
  return true;
}

/** The root page mounts and activates the view some time after the selection changes. */
function focusServerWhenAvailable(serverId: string, attemptsLeft = MAX_FOCUS_ATTEMPTS): void {
  if (attemptsLeft === 0) return;
  setTimeout(() => {
    // Stops for good once the root window is unusable or the focus has been given. Each attempt
    // looks the workspace up again, so one removed in the meantime is never focused and the
    // attempts simply run out.
    if (!getUsableRootWindow() || focusVisiblePage(serverId)) return;
    focusServerWhenAvailable(serverId, attemptsLeft - 1);
  }, FOCUS_RETRY_INTERVAL_MS);
}
