/*
 * Ties each listed action type to the shape of its payload, purely at compile time: every import
 * is type-only, so nothing here checks a value that arrives over IPC. The constants in `actions`
 * have literal types, which lets them serve as computed keys. Code names an action as
 * `ActionOf<typeof X>`, which looks the type up among these keys and yields the matching payload.
 */
import type { Server } from "../servers/server.shared.ts";
import type { PalvixState, PendingLogin, StoredAccount, WorkspaceEntry } from "./accounts/accounts.shared.ts";
import type * as actions from "./actions.shared.ts";

/** A server's id or URL. */
type ServerReference = string;

interface TabReference {
  /**
   * May hold an id as well as a URL, despite its name, so it can't be parsed as a URL without a
   * check.
   */
  readonly serverUrl: ServerReference;
  readonly tabId: string;
}

interface SignedIn {
  readonly accessToken: string;
  readonly userHash: string;
  readonly email: string | null;
  readonly expiresAt: number;
}

/** `refreshToken` is optional because pages never have it. */
type LoadedAccount = Omit<StoredAccount, "refreshToken"> & { readonly refreshToken?: string };

/** Payload types by action type. Actions that are not listed have no payload. */
export interface ActionPayloads {
  [actions.APP_SETTINGS_LOADED]: { readonly palvix: PalvixState; readonly servers: readonly Server[] };
  [actions.SETTINGS_SET_REPORT_OPT_IN_CHANGED]: boolean;

  /**
   * The dialog's two answers below carry a number too, so the type checker can't notice if the
   * wrong one is passed on.
   */
  [actions.CLEAR_CACHE_TRIGGERED]: number;
  [actions.CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED]: number;
  [actions.CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED]: number;
  [actions.UPDATE_DIALOG_SKIP_UPDATE_CLICKED]: string;
  [actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED]: {
    readonly kind: "screen" | "window";
    readonly includeSystemAudio: boolean;
  };
  /**
   * The payload can be null, so listeners must test it before reading `sourceId`.
   */
  [actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED]: {
    readonly sourceId: string;
    readonly includeSystemAudio: boolean;
  } | null;

  [actions.MENU_BAR_SELECT_SERVER_CLICKED]: ServerReference;
  [actions.SIDE_BAR_SERVER_SELECTED]: ServerReference;
  [actions.SIDE_BAR_SERVERS_SORTED]: readonly ServerReference[];
  [actions.SIDE_BAR_SERVER_RELOAD]: ServerReference;
  [actions.SIDE_BAR_SERVER_COPY_URL]: ServerReference;
  [actions.SIDE_BAR_SERVER_OPEN_DEV_TOOLS]: ServerReference;
  [actions.SIDE_BAR_SERVER_FORCE_RELOAD]: ServerReference;
  [actions.SIDE_BAR_SERVER_REMOVE]: ServerReference;
  [actions.SIDE_BAR_REMOVE_SERVER_CLICKED]: ServerReference;
  [actions.SIDE_BAR_RESTORE_SERVER_CLICKED]: string;
  [actions.LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED]: { readonly url: ServerReference };
  [actions.WORKSPACE_VIEW_FOCUS_REQUESTED]: { readonly url: ServerReference; readonly view: "server" };

  [actions.WORKSPACE_VIEW_ATTACHED]: { readonly url: ServerReference; readonly webContentsId: number };
  [actions.WORKSPACE_VIEW_DID_NAVIGATE]: { readonly url: ServerReference; readonly pageUrl: string };
  [actions.WORKSPACE_VIEW_PAGE_TITLE_CHANGED]: { readonly url: ServerReference; readonly pageTitle: string };
  [actions.WORKSPACE_VIEW_UNREAD_CHANGED]: { readonly url: ServerReference; readonly badge?: "•" | number };
  [actions.WORKSPACE_VIEW_USER_LOGGED_IN]: { readonly url: ServerReference; readonly userLoggedIn: boolean };

  /**
   * `refreshToken` is optional here because the bus drops a trusted page's action if it contains a
   * non-empty one.
   */
  [actions.PALVIX_LOGIN_SUCCEEDED]: SignedIn & {
    readonly refreshToken?: string;
    readonly pendingLoginId?: string;
  };
  [actions.PALVIX_LOGIN_FAILED]: { readonly error: string };
  [actions.PALVIX_LOGIN_RESUME_FAILED]: { readonly error: string };
  /**
   * Unlike a succeeded login, this requires `refreshToken`, so a trusted page that sends it with a
   * non-empty token has it dropped by the bus.
   */
  [actions.PALVIX_PENDING_LOGIN_STARTED]: SignedIn & {
    readonly refreshToken: string;
    readonly pendingLoginId: string;
  };
  [actions.PALVIX_PENDING_LOGIN_UPDATED]: PendingLogin;
  /**
   * When a trusted page sends this, the bus checks every hash in `syncedUserHashes`. One
   * signed-out account drops the whole action: with ["a", "b"] and only "b" signed out, the lists
   * of "a" are lost too. If the field is omitted, nothing is checked.
   */
  [actions.PALVIX_WORKSPACES_LOADED]: {
    readonly workspaces: readonly WorkspaceEntry[];
    readonly hiddenWorkspaces?: readonly WorkspaceEntry[];
    /** The accounts whose lists are new. Only they can have left a workspace. */
    readonly syncedUserHashes?: readonly string[];
  };
  [actions.PALVIX_ADD_WORKSPACE]: { readonly server: Server };
  [actions.PALVIX_SET_SYNC_STATE]: { readonly isSyncing: boolean };
  [actions.PALVIX_SET_ROOT_DOMAIN]: { readonly domain: string };
  [actions.PALVIX_ACCOUNT_DISCONNECTED]: {
    readonly userHash: string;
    readonly partitions?: readonly string[];
  };
  [actions.PALVIX_ACCOUNTS_LOADED]: {
    readonly accounts: readonly LoadedAccount[];
    readonly pendingLoginId?: string;
  };
  [actions.PALVIX_WORKSPACE_SYNC_REQUESTED]: { readonly reason: string };

  /**
   * `selected` can be missing, null or a string, so a truthiness test would merge the first two
   * cases.
   */
  [actions.SERVERS_LOADED]: { readonly servers?: readonly Server[]; readonly selected?: string | null };
  [actions.SERVER_TAB_ADDED]: TabReference & { readonly tabUrl: string; readonly background?: boolean };
  [actions.SERVER_TAB_REMOVED]: TabReference;
  [actions.SERVER_TAB_ACTIVATED]: TabReference;
  [actions.SERVER_TAB_TITLE_UPDATED]: TabReference & { readonly title: string };
  /**
   * `url` belongs to the tab here; the server is in `serverUrl`. In the workspace view payloads
   * above, `url` is the server.
   */
  [actions.SERVER_TAB_URL_UPDATED]: TabReference & { readonly url: string };
  [actions.SERVER_TAB_ACTIVATED_BY_INDEX]: { readonly serverUrl: ServerReference; readonly index: number };

  [actions.UPDATES_NEW_VERSION_AVAILABLE]: string;
}

/** An action whose payload is type-checked if `Type` is a key of `ActionPayloads`. */
export type ActionOf<Type extends string> = Omit<actions.DesktopAction, "type" | "payload"> & {
  /**
   * The base type's `payload` is omitted above because intersecting it, as `any`, with a listed
   * payload would give `any` and turn the check off. For a union of types, `type` stays the whole
   * union in each branch, so testing `type` does not narrow `payload`.
   */
  readonly type: Type;
} & (Type extends keyof ActionPayloads
    ? { readonly payload: ActionPayloads[Type] }
    : // biome-ignore lint/suspicious/noExplicitAny: a forwarded action is type-checked where it is created
      { readonly payload?: any });
