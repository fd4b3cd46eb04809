/**
 * All action types. Actions either change the state or announce an event to other modules through the store.
 */

// Application and settings
export const APP_SETTINGS_LOADED = "app/settings-loaded";
/**
 * Leave these constants without a `string` annotation: `ActionPayloads` uses them as computed
 * keys, which requires literal types. The values also cross IPC and are compared as plain strings.
 */
export const APP_TERMINAL_DRAIN_STARTED = "app/terminal-drain-started";
export const SETTINGS_SET_REPORT_OPT_IN_CHANGED = "settings/set-error-report-opt-in-changed";

// Overlay dialogs
export const MENU_BAR_ABOUT_CLICKED = "menu-bar/about-clicked";
export const ABOUT_DIALOG_DISMISSED = "about-dialog/dismissed";
export const CLEAR_CACHE_TRIGGERED = "clear-cache/triggered";
export const CLEAR_CACHE_DIALOG_DISMISSED = "clear-cache-dialog/dismissed";
/**
 * This and the "keep" answer carry the same kind of payload, so the choice lies in the action type
 * alone.
 */
export const CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED = "clear-cache-dialog/delete-login-data-clicked";
export const CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED = "clear-cache-dialog/keep-login-data-clicked";
export const EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED = "external-meeting/settings-dialog-opened";
export const EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED = "external-meeting/settings-dialog-dismissed";
/**
 * Has no entry in `ActionPayloads`, so the action type by itself does not tell a listener which
 * dialog is meant.
 */
export const OVERLAY_DIALOG_UNAVAILABLE = "overlay-dialog/unavailable";
export const UPDATE_DIALOG_DISMISSED = "update-dialog/dismissed";
export const UPDATE_DIALOG_CANCEL_DOWNLOAD_CLICKED = "update-dialog/cancel-download-clicked";
export const UPDATE_DIALOG_INSTALL_BUTTON_CLICKED = "update-dialog/install-button-clicked";
export const UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED = "update-dialog/remind-update-later-clicked";
/**
 * The one update dialog action with a typed payload, a string; the others have no entry in
 * `ActionPayloads`.
 */
export const UPDATE_DIALOG_SKIP_UPDATE_CLICKED = "update-dialog/skip-update-clicked";

// Screen-source picker
export const WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED =
  "workspace-view/screen-sharing-source-requested";
/**
 * Carries either the chosen source or null, whereas the dismissal below is a separate action
 * without a typed payload.
 */
export const WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED =
  "workspace-view/screen-sharing-source-responded";
export const SCREEN_SHARING_DIALOG_DISMISSED = "screen-sharing-dialog/dismissed";

// Menus, toolbar and side bar
export const MENU_BAR_ADD_NEW_SERVER_CLICKED = "menu-bar/add-new-server-clicked";
export const MENU_BAR_SELECT_SERVER_CLICKED = "menu-bar/select-server-clicked";
export const MENU_BAR_RECORD_CLIP_CLICKED = "menu-bar/record-clip-clicked";
export const TRAY_SHOW_SHARING_CONTROLS_CLICKED = "tray/show-sharing-controls-clicked";
export const TRAY_STOP_SHARING_CLICKED = "tray/stop-sharing-clicked";
export const EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED = "toolbar/external-transcription-clicked";
export const EXTERNAL_TRANSCRIPTION_STOP_CLICKED = "toolbar/external-transcription-stop-clicked";
export const SIDE_BAR_ADD_NEW_SERVER_CLICKED = "side-bar/add-new-server-clicked";
/**
 * Has the same payload as `MENU_BAR_SELECT_SERVER_CLICKED` but a different type, so code that
 * reacts to any selection must handle both.
 */
export const SIDE_BAR_SERVER_SELECTED = "side-bar/server-selected";
export const SIDE_BAR_SERVERS_SORTED = "side-bar/servers-sorted";
export const SIDE_BAR_SERVER_RELOAD = "side-bar/server-reload";
export const SIDE_BAR_SERVER_COPY_URL = "side-bar/server-copy-url";
export const SIDE_BAR_SERVER_OPEN_DEV_TOOLS = "side-bar/server-open-dev-tools";
export const SIDE_BAR_SERVER_FORCE_RELOAD = "side-bar/server-force-reload";
export const SIDE_BAR_SERVER_REMOVE = "side-bar/server-remove";
/**
 * Easily confused with `SIDE_BAR_SERVER_REMOVE`: both take a server reference, so the compiler
 * accepts either one in place of the other.
 */
export const SIDE_BAR_REMOVE_SERVER_CLICKED = "side-bar/remove-server-clicked";
export const SIDE_BAR_RESTORE_SERVER_CLICKED = "side-bar/restore-server-clicked";
export const LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED = "loading-error-view/reload-server-clicked";
export const WORKSPACE_VIEW_FOCUS_REQUESTED = "workspace-view/focus-requested";

// Workspace pages
export const WORKSPACE_VIEW_ATTACHED = "workspace-view/attached";
/**
 * `url` names the workspace and `pageUrl` the address navigated to. They must stay separate
 * because the bus overwrites `url` in any action it accepts from a hosted page.
 */
export const WORKSPACE_VIEW_DID_NAVIGATE = "workspace-view/did-navigate";
/**
 * If a hosted page bound to "a" sends { url: "b", pageTitle: "Inbox" } and the action is accepted,
 * { url: "a", pageTitle: "Inbox" } is dispatched. Such payloads must be objects, since the bus
 * spreads them to replace `url`.
 */
export const WORKSPACE_VIEW_PAGE_TITLE_CHANGED = "workspace-view/page-title-changed";
export const WORKSPACE_VIEW_UNREAD_CHANGED = "workspace-view/unread-changed";
/**
 * The payload's `userLoggedIn` can be false, so receiving this action does not by itself mean that
 * a user is logged in.
 */
export const WORKSPACE_VIEW_USER_LOGGED_IN = "workspace-view/user-loggedin";

// Accounts
export const PALVIX_LOGIN_REQUESTED = "palvix/login-requested";
export const PALVIX_LOGIN_SUCCEEDED = "palvix/login-succeeded";
export const PALVIX_LOGIN_FAILED = "palvix/login-failed";
export const PALVIX_LOGIN_RESUME_FAILED = "palvix/login-resume-failed";
export const PALVIX_PENDING_LOGIN_STARTED = "palvix/pending-login-started";
export const PALVIX_PENDING_LOGIN_UPDATED = "palvix/pending-login-updated";
export const PALVIX_PENDING_LOGIN_CANCELLED = "palvix/pending-login-cancelled";
export const PALVIX_LOGOUT = "palvix/logout";
export const PALVIX_LOGOUT_ALL = "palvix/logout-all";
/**
 * The bus singles out this type and `PALVIX_ADD_WORKSPACE` to drop results for signed-out accounts
 * when a trusted page sends them. Another type that brings in an account's workspaces would pass
 * unchecked until `isSyncOfSignedOutAccount` handles it.
 */
export const PALVIX_WORKSPACES_LOADED = "palvix/workspaces-loaded";
/**
 * The bus checks the single `server.accountUserHash` here; a server without one passes.
 */
export const PALVIX_ADD_WORKSPACE = "palvix/add-workspace";
export const PALVIX_SET_SYNC_STATE = "palvix/set-sync-state";
export const PALVIX_SET_ROOT_DOMAIN = "palvix/set-root-domain";
export const PALVIX_ACCOUNT_DISCONNECTED = "palvix/account-disconnected";
export const PALVIX_ACCOUNTS_LOADED = "palvix/accounts-loaded";
export const PALVIX_WORKSPACE_SYNC_REQUESTED = "palvix/workspace-sync-requested";

// Servers and tabs
export const SERVERS_LOADED = "servers/loaded";
export const SERVER_TAB_ADDED = "server/tab/added";
export const SERVER_TAB_REMOVED = "server/tab/removed";
export const SERVER_TAB_ACTIVATED = "server/tab/activated";
export const SERVER_TAB_TITLE_UPDATED = "server/tab/title-updated";
export const SERVER_TAB_URL_UPDATED = "server/tab/url-updated";
/**
 * Identifies the tab by its position instead of a `tabId`, so the result depends on the tab order
 * when the action is handled.
 */
export const SERVER_TAB_ACTIVATED_BY_INDEX = "server/tab/activated-by-index";

// Updates
export const UPDATES_CHECK_FOR_UPDATES_REQUESTED = "updates/check-for-updates-requested";
export const UPDATES_NEW_VERSION_AVAILABLE = "updates/new-version-available";
export const UPDATES_RESTART_TO_UPDATE_REQUESTED = "updates/restart-to-update-requested";
/**
 * Has no typed payload, so listeners can't read from it whether the install succeeded.
 */
export const UPDATES_INSTALL_REQUEST_SETTLED = "updates/install-request-settled";

// One-way channels from the main process to the root window's page; never dispatched.
export const PALVIX_WORKSPACE_LOGIN_OAUTH_RESULT = "palvix/workspace-login-oauth-result";
/**
 * Shares the "palvix/" prefix with real action types, so the prefix can't be used to tell channels
 * from actions.
 */
export const PALVIX_LOGIN_SURFACE_NOTICE = "palvix/login-surface-notice";
export const PALVIX_WORKSPACE_ONBOARDING_STATE = "palvix/workspace-onboarding-state";

/**
 * The bus replaces this whole record on an action from a page, so a page can't set its own `scope`
 * or pose as another sender. An action from page 7 is dispatched with { webContentsId: 7 }, then
 * forwarded as { webContentsId: 7, scope: "local" } to connected trusted pages other than 7.
 */
interface ActionRouting {
  /** The page that sent the action, or that applies the change itself. It does not receive the action. */
  readonly webContentsId?: number;
  /** "local" actions stay in the dispatching process. */
  readonly scope?: "local";
}

// biome-ignore lint/suspicious/noExplicitAny: payloads vary by type; reducers and listeners narrow them
export interface DesktopAction<Payload = any> {
  /**
   * Any string compiles here; use `ActionOf` to have the payload checked against the type.
   */
  readonly type: string;
  readonly payload?: Payload;
  /**
   * Absent on an action dispatched without routing, in which case the bus excludes no page as the
   * sender.
   */
  readonly ipcMeta?: ActionRouting;
}
