import type { IpcMainEvent, WebContents } from "electron";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { isRecord } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { isSignedInOrSigningIn } from "./accounts/accountList.shared.ts";
import { ACTION_BUS_FORWARD_CHANNEL, INITIAL_STATE_BOUNDARY } from "./actionBusProtocol.shared.ts";
import { isFSA, isLocallyScoped } from "./actionRecords.shared.ts";
import { type DesktopAction, PALVIX_ADD_WORKSPACE, PALVIX_WORKSPACES_LOADED } from "./actions.shared.ts";
import { containsNonEmptyRefreshTokenField } from "./refreshTokenFields.shared.ts";
import type { RootState } from "./rootState.shared.ts";
import { getState, internalDispatch, setDispatchInterceptor } from "./store.shared.ts";
import { isValidUntrustedRendererAction } from "./workspacePageActions.shared.ts";

const logger = createLogger("store/ipc");

interface PageTrust {
  /** Returns the state that the page may read. */
  readonly projectState: (state: RootState) => unknown;
  /** Returns the action to send to the page, or undefined to send nothing. */
  readonly projectAction: (action: DesktopAction) => DesktopAction | undefined;
  /** Action types that the page may dispatch. All types are allowed if omitted. */
  readonly originatedActions?: ReadonlySet<string>;
}

// Keyed by `WebContents` id. Entries survive a reload and are removed on 'destroyed'.
const trustedDispatchers = new Map<number, PageTrust>();
const workspaceRendererScopes = new Map<number, string>();
const connectedPages = new Map<number, WebContents>();

function register<Value>(registry: Map<number, Value>, contents: WebContents, value: Value): void {
  const { id } = contents;
  if (!registry.has(id)) contents.once("destroyed", () => registry.delete(id));
  registry.set(id, value);
}

/** Lets one of our pages read the state and exchange actions, within the limits of `trust`. */
export function markRendererAsTrustedDispatcher(contents: WebContents, trust: PageTrust): void {
  register(trustedDispatchers, contents, trust);
}

export function isRendererTrustedDispatcher({ id }: Pick<WebContents, "id">): boolean {
  return trustedDispatchers.has(id);
}

/** Binds a hosted page to its workspace, so that its actions can apply only to that workspace. */
export function registerWorkspaceRendererActionScope(contents: WebContents, serverReference: string): void {
  register(workspaceRendererScopes, contents, serverReference);
}

function projectInitialStateForUntrustedRenderer(state: unknown) {
  const slice = isRecord(state) && isRecord(state.palvix) ? state.palvix : {};
  return {
    palvix: typeof slice.rootDomain === "string" ? { rootDomain: slice.rootDomain } : {},
    servers: [],
  };
}

/**
 * Must stay synchronous: an action dispatched between reading the state and sending the boundary would be
 * lost.
 */
function answerInitialStateRequest(contents: WebContents): unknown {
  register(connectedPages, contents, contents);
  const state = getState();
  const trust = trustedDispatchers.get(contents.id);
  const projected = trust ? trust.projectState(state) : projectInitialStateForUntrustedRenderer(state);
  contents.send(ACTION_BUS_FORWARD_CHANNEL, INITIAL_STATE_BOUNDARY);
  return projected;
}

/** Disallowed actions are dropped silently. */
function receiveRendererAction({ sender, senderFrame }: IpcMainEvent, action: unknown): void {
  if (!isFSA(action)) return;
  try {
    const trust = trustedDispatchers.get(sender.id);
    const accepted = trust
      ? isActionAllowedFromTrustedRenderer(action, trust) && action
      : isMainFrame(senderFrame, sender) && bindWorkspaceActionToAssignedServer(action, sender);
    if (accepted) internalDispatch({ ...accepted, ipcMeta: { webContentsId: sender.id } });
  } catch (error) {
    logger.error(
      `[action-bus] subscriber failed for renderer action id=${sender.id} type=${action.type}`,
      error,
    );
  }
}

function isActionAllowedFromTrustedRenderer(
  action: DesktopAction,
  { originatedActions }: PageTrust,
): boolean {
  const isKnownType = !originatedActions || originatedActions.has(action.type);
  return isKnownType && !containsNonEmptyRefreshTokenField(action) && !isSyncOfSignedOutAccount(action);
}

/**
 * The root page's sync can publish its result just before the page learns that the account was signed out. The
 * workspace would then stay without an owner, because only a sync of its account removes it.
 */
function isSyncOfSignedOutAccount({ type, payload }: DesktopAction): boolean {
  const owners: readonly (string | undefined)[] =
    type === PALVIX_WORKSPACES_LOADED
      ? (payload.syncedUserHashes ?? [])
      : type === PALVIX_ADD_WORKSPACE
        ? [payload.server.accountUserHash]
        : [];
  return owners.some((userHash) => userHash && !isSignedInOrSigningIn(getState().palvix, userHash));
}

/**
 * Overwrites `payload.url` with the hosted page's own workspace, whichever one the page specified. Returns undefined
 * if the page may not dispatch the action.
 */
function bindWorkspaceActionToAssignedServer(
  action: DesktopAction,
  { id }: WebContents,
): DesktopAction | undefined {
  const url = workspaceRendererScopes.get(id);
  if (url === undefined || !isValidUntrustedRendererAction(action)) return undefined;
  return { ...action, payload: { ...action.payload, url } };
}

/** Forwarded actions get the "local" scope, so that pages do not send them back. */
function forwardToPages(action: DesktopAction): void {
  if (isLocallyScoped(action)) return;
  const forwarded: DesktopAction = { ...action, ipcMeta: { ...action.ipcMeta, scope: "local" } };
  const pageId = action.ipcMeta?.webContentsId;
  for (const [id, contents] of connectedPages) {
    if (id !== pageId) sendActionToRenderer(contents, forwarded);
  }
}

export function sendActionToRenderer(contents: WebContents, action: DesktopAction): void {
  if (contents.isDestroyed()) return;
  const trust = trustedDispatchers.get(contents.id);
  if (!trust) return;
  const projected = trust.projectAction(action);
  if (!projected) return;
  try {
    contents.send(ACTION_BUS_FORWARD_CHANNEL, projected);
  } catch {
    // The page is navigating or closing. It requests the full state again when it loads.
  }
}

export interface ActionBusTransport {
  /** The transport must call `handler` only for main frames. */
  registerInitialStateHandler(handler: (sender: WebContents) => unknown): void;
  /** The transport need not validate anything: the bus checks every sender and message itself. */
  registerRendererActionHandler(handler: (event: IpcMainEvent, action: unknown) => void): void;
}

export function installActionBus(transport: ActionBusTransport): void {
  setDispatchInterceptor(forwardToPages);
  transport.registerInitialStateHandler(answerInitialStateRequest);
  transport.registerRendererActionHandler(receiveRendererAction);
}
