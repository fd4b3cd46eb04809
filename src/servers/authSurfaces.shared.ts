import { tryParseUrl } from "../lang/urls.shared.ts";
import type { CurrentView } from "../state/settings/currentView.shared.ts";
import type { Server } from "./server.shared.ts";
import { findServerByReference } from "./serverIdentity.shared.ts";
import { canonicalizeWorkspaceTabs } from "./workspaceTabs.shared.ts";
import { normalizeCanonicalWorkspaceNavigationUrl } from "./workspaceUrls.shared.ts";

/** The paths of the service's sign-in pages. */
export const authRoutes = {
  login: "/login",
  signUp: "/sign-up",
  connect: "/connect",
  confirm: "/confirm",
  accounts: "/accounts",
  checkEmail: "/check-email",
  appAuthCallback: "/app-auth-callback",
  openInDesktop: "/open-in-desktop",
  setPassword: "/set-password",
  instantAuthentication: "/instant-authentication",
} as const;

const AUTH_ROUTE_PATHS = Object.values(authRoutes);
const WORKSPACE_AUTH_SURFACE_PATHS = [...AUTH_ROUTE_PATHS, "/workspace/select"];

/**
 * The pages that the service links to in emails, to create an account, confirm it or get into it again. They must open
 * in the browser, because Zorbel replaces them with its own sign-in screen.
 */
export const EMAILED_AUTH_PATHS = [
  authRoutes.signUp,
  authRoutes.confirm,
  authRoutes.setPassword,
  authRoutes.instantAuthentication,
];

export function isUnderPath(rawUrl: string | URL | null | undefined, paths: readonly string[]): boolean {
  const path = tryParseUrl(rawUrl ?? "")?.pathname.toLowerCase();
  return path !== undefined && paths.some((parent) => path === parent || path.startsWith(`${parent}/`));
}

/** True if an absolute URL has the path of a sign-in page. The host is not checked. */
export function isWorkspaceAuthSurfaceNavigation(rawUrl: string | null | undefined): boolean {
  return isUnderPath(rawUrl, WORKSPACE_AUTH_SURFACE_PATHS);
}

/** True if the workspace is signed out, or was left on a sign-in page. */
export function hasLostSession(server: Server | undefined): boolean {
  return server?.userLoggedIn === false || isWorkspaceAuthSurfaceNavigation(server?.lastPath);
}

export function findSelectedLoggedOutWorkspace(
  servers: readonly Server[],
  currentView: CurrentView,
): Server | undefined {
  if (currentView === "add-new-server") return undefined;
  const server = findServerByReference(servers, currentView.url);
  return server?.userLoggedIn === false ? server : undefined;
}

export interface WorkspaceNavigationInput {
  readonly bootstrapAuthUrl: string;
  readonly canonicalUrl: string;
  readonly existingServer: Server | undefined;
  readonly workspaceChatUrl: string;
  readonly workspacePartition: string;
}

export interface WorkspaceNavigationState {
  readonly lastPath: string;
  readonly tabs?: Server["tabs"];
}

/** Decides where a workspace opens once its session is restored: on its last page, or the bootstrap URL. */
export function buildWorkspaceNavigationState(input: WorkspaceNavigationInput): WorkspaceNavigationState {
  const { bootstrapAuthUrl, canonicalUrl, existingServer: server } = input;
  const tabs = canonicalizeWorkspaceTabs(server?.tabs, canonicalUrl, [server?.url, server?.displayUrl]);
  return { lastPath: getResumablePage(input) ?? bootstrapAuthUrl, ...(tabs && { tabs }) };
}

function getResumablePage(input: WorkspaceNavigationInput): string | undefined {
  const { canonicalUrl, existingServer: server, workspaceChatUrl, workspacePartition } = input;
  if (!server?.lastPath || !server.partition || server.partition !== workspacePartition) return undefined;
  if (hasLostSession(server)) return undefined;
  if ([server.url, canonicalUrl, workspaceChatUrl].includes(server.lastPath)) return undefined;
  return normalizeCanonicalWorkspaceNavigationUrl(canonicalUrl, server.lastPath);
}
