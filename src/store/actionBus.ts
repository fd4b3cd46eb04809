import type { IpcMainEvent, WebContents } from "electron";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { isRecord } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { isSignedInOrSigningIn } from "./accounts/accountList.shared.ts";
import { ACTION_BUS_FORWARD_CHANNEL, INITIAL_STATE_BOUNDARY } from "./actionBusProtocol.shared.ts";
import { isFSA, isLocallyScoped, isSingleScoped } from "./actionRecords.shared.ts";
import { type DesktopAction, PALVIX_ADD_WORKSPACE, PALVIX_WORKSPACES_LOADED } from "./actions.shared.ts";
import { containsNonEmptyRefreshTokenField, omitRefreshTokenFields } from "./refreshTokenFields.shared.ts";
import type { RootState } from "./rootState.shared.ts";
import { getState, internalDispatch, setDispatchInterceptor } from "./store.shared.ts";
import {
  isValidUntrustedRendererAction,
  WORKSPACE_RENDERER_ACTION_ALLOWLIST,
} from "./workspacePageActions.shared.ts";

const logger = createLogger("store/ipc");

type StateProjection = (state: RootState) => unknown;
/** Returns the action to send to the page, or undefined to send nothing. */
type ActionProjection = (action: DesktopAction) => DesktopAction | undefined;

interface PageTrust {
  readonly projectState?: StateProjection;
  readonly projectAction?: ActionProjection;
  /** Action types that the page may dispatch. All types are allowed if omitted. */
  readonly originatedActions?: ReadonlySet<string>;
}

interface WorkspaceRendererScope {
  readonly serverReference: string;
  readonly serverUrl: string;
}

// Keyed by `WebContents` id. Entries survive a reload and are removed on 'destroyed'.
const trustedDispatchers = new Map<number, PageTrust>();
const workspaceRendererScopes = new Map<number, WorkspaceRendererScope>();
const connectedPages = new Map<number, WebContents>();

function register<Value>(registry: Map<number, Value>, contents: WebContents, value: Value): void {
  const { id } = contents;
  if (!registry.has(id)) contents.once("destroyed", () => registry.delete(id));
  registry.set(id, value);
}

/**
 * Lets one of our pages read the state and exchange actions, without limits unless the optional arguments set
 * them.
 */
export function markRendererAsTrustedDispatcher(
  contents: WebContents,
  projectState?: StateProjection,
  projectAction?: ActionProjection,
  originatedActions?: ReadonlySet<string>,
): void {
  register(trustedDispatchers, contents, { projectState, projectAction, originatedActions });
}

export function isRendererTrustedDispatcher({ id }: Pick<WebContents, "id">): boolean {
  return trustedDispatchers.has(id);
}

/** Binds a hosted page to its workspace, so that its actions can apply only to that workspace. */
export function registerWorkspaceRendererActionScope(
  contents: WebContents,
  serverUrl: string,
  serverReference: string,
): void {
  register(workspaceRendererScopes, contents, { serverReference, serverUrl });
}

export const projectInitialStateForRootRenderer = (state: RootState) => omitRefreshTokenFields(state);
export const sanitizeActionForRootRenderer = (action: DesktopAction) => omitRefreshTokenFields(action);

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
  const project = trust ? trust.projectState : projectInitialStateForUntrustedRenderer;
  const projected = project ? project(state) : state;
  contents.send(ACTION_BUS_FORWARD_CHANNEL, INITIAL_STATE_BOUNDARY);
  return projected;
}

/** Disallowed actions are dropped silently. */
function receiveRendererAction({ sender, senderFrame }: IpcMainEvent, action: unknown): void {
  if (!isFSA(action)) return;
  const trust = trustedDispatchers.get(sender.id);
  const isAllowed = trust
    ? isActionAllowedFromTrustedRenderer(action, trust)
    : isMainFrame(senderFrame, sender) && isActionAllowedFromUntrustedRenderer(action, sender);
  if (!isAllowed) return;

  const accepted = trust ? action : bindWorkspaceActionToAssignedServer(action, sender);
  const ipcMeta = { ...(trust && action.ipcMeta), webContentsId: sender.id };
  try {
    internalDispatch({ ...accepted, ipcMeta });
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
  const owners: readonly string[] =
    type === PALVIX_WORKSPACES_LOADED
      ? payload.syncedUserHashes
      : type === PALVIX_ADD_WORKSPACE
        ? [payload.server.accountUserHash]
        : [];
  return owners.some((userHash) => !isSignedInOrSigningIn(getState().palvix, userHash));
}

function isActionAllowedFromUntrustedRenderer(action: unknown, { id }: Pick<WebContents, "id">): boolean {
  return (
    isFSA(action) &&
    workspaceRendererScopes.has(id) &&
    WORKSPACE_RENDERER_ACTION_ALLOWLIST.has(action.type) &&
    isValidUntrustedRendererAction(action)
  );
}

/** Overwrites `payload.url` with the sender's own workspace, whichever one the page specified. */
function bindWorkspaceActionToAssignedServer(
  action: DesktopAction,
  { id }: Pick<WebContents, "id">,
): DesktopAction {
  const scope = workspaceRendererScopes.get(id);
  if (!scope || !WORKSPACE_RENDERER_ACTION_ALLOWLIST.has(action.type) || !isRecord(action.payload)) {
    return action;
  }
  return { ...action, payload: { ...action.payload, url: scope.serverReference } };
}

/** Forwarded actions get the "local" scope, so that pages do not send them back. */
function forwardToPages(action: DesktopAction): void {
  if (!isFSA(action) || isLocallyScoped(action)) return;
  const forwarded: DesktopAction = { ...action, ipcMeta: { ...action.ipcMeta, scope: "local" } };
  const pageId = action.ipcMeta?.webContentsId;
  const isForOnePage = isSingleScoped(action);
  for (const [id, contents] of connectedPages) {
    if ((id === pageId) === isForOnePage) sendActionToRenderer(contents, forwarded);
  }
}

export function sendActionToRenderer(contents: WebContents, action: DesktopAction): void {
  if (contents.isDestroyed()) return;
  const trust = trustedDispatchers.get(contents.id);
  if (!trust) return;
  const projected = trust.projectAction ? trust.projectAction(action) : action;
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
