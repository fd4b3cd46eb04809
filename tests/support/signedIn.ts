import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after } from "node:test";
import { app } from "electron";
import type { SignedInAccount } from "../../service/scriptedSignIn.ts";
import { type Service, startService } from "../../service/service.ts";
import { createSignedInState } from "../../service/signedInState.ts";
import { findUser, JONAH, MARA } from "../../service/users.ts";
import { WORKSPACE_SERVERS } from "../../service/workspaces.ts";
import { DEVELOPMENT_ROOT } from "../../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../../src/servers/server.shared.ts";
import { launch } from "../../src/testing/testLaunch.ts";
import { type Application, type StartOptions, startApplication } from "./application.ts";
import { waitForLaunchSplashToLeave } from "./page.ts";

/** The users who are signed in unless a test names others. */
export const ACCOUNTS = [MARA, JONAH] as const;

export interface ProfileOptions {
  /** The first one is the active account. Defaults to `ACCOUNTS`. */
  readonly users?: readonly { readonly userHash: string }[];
  /** Puts all users into one session, so that they share a refresh token. */
  readonly isLinked?: boolean;
  /** Defaults to the development root. */
  readonly root?: string;
}

async function signInUsers(
  service: Service,
  { users = ACCOUNTS, isLinked = false, root }: ProfileOptions,
): Promise<SignedInAccount[]> {
  const userHashes = users.map(({ userHash }) => userHash);
  if (!isLinked) return Promise.all(userHashes.map((userHash) => service.signIn(userHash, { root })));
  const [first, ...linked] = userHashes;
  const account = await service.signIn(first!, { root, linked });
  // A linked account has no access token of its own until its first refresh.
  const others = linked.map((userHash) => {
    const { email } = findUser(userHash)!;
    return { ...account, userHash, email, accessToken: "", expiresAt: 0 };
  });
  return [account, ...others];
}

/** Makes `servers` the only workspaces of these accounts, so that a sync neither adds nor removes one. */
function registerWorkspaces(
  { directory }: Service,
  accounts: readonly SignedInAccount[],
  servers: readonly Server[],
): void {
  for (const { userHash } of accounts) directory.removeMemberships({ userHash });
  for (const server of servers) {
    const { subdomain: label, accountUserHash: userHash, workspaceId, workspaceUserId } = server;
    if (!label || !userHash || !workspaceId || !workspaceUserId) continue;
    directory.putWorkspace({ label, workspaceId, name: server.workspaceName ?? label });
    directory.addMembership({ userHash, label, workspaceUserId, isOwner: server.isOwner ?? false });
  }
}

/**
 * Creates a profile whose accounts are signed in to `service`, with the given workspaces and the first one
 * selected. The workspaces may be made up: the service is told about them.
 */
export async function createSignedInProfile(
  service: Service,
  servers: readonly Server[] = WORKSPACE_SERVERS,
  options: ProfileOptions = {},
) {
  const accounts = await signInUsers(service, options);
  registerWorkspaces(service, accounts, servers);

  const appData = mkdtempSync(join(tmpdir(), "zorbel-signed-in-"));
  process.once("exit", () => rmSync(appData, { recursive: true, force: true }));
  const profile = join(appData, "profile");
  mkdirSync(profile);
  app.setPath("appData", appData);
  app.setPath("userData", profile);
  const zorbel = await launch();
  const state = createSignedInState(options.root ?? DEVELOPMENT_ROOT, accounts, servers);
  zorbel.writeStateRow(zorbel.openDatabase(), state);
  zorbel.end();
  return { appData, environment: { ZORBEL_DEV_USER_DATA: profile }, network: service.network };
}

export interface SignedInOptions extends Omit<StartOptions, "appData" | "network">, ProfileOptions {
  /** A service that the test has started and will stop. */
  readonly service?: Service;
  /** Keeps the notifiers from replacing the badges that the test sets. */
  readonly setsBadges?: boolean;
}

async function startOwnService(): Promise<Service> {
  const service = await startService();
  after(() => service.stop());
  return service;
}

/**
 * Starts the local service and the application on a signed-in profile. Both are stopped in `after` hooks: at
 * the end of the calling test, or of the file if called at the top level.
 */
export async function startSignedIn(
  { service: given, users, isLinked, root, setsBadges, ...options }: SignedInOptions = {},
  servers?: readonly Server[],
): Promise<Application & { readonly service: Service }> {
  const service = given ?? (await startOwnService());
  if (setsBadges) service.injectFault({ path: "/api/v1/user/workspace-unseen-counts" }, { kind: "hang" });
  const profile = await createSignedInProfile(service, servers, { users, isLinked, root });
  const environment = { ...profile.environment, ...options.environment };
  const application = await startApplication({ ...options, ...profile, environment });
  after(() => application[Symbol.asyncDispose]());
  // The window is still being resized until start-up completes, so an earlier click could miss.
  await application.waitForOutput(/initialization completed/);
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
  return Object.assign(application, { service });
}
