import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after } from "node:test";
import { app } from "electron";
import { startService } from "../../service/service.ts";
import { WORKSPACE_SERVERS } from "../../service/workspaces.ts";
import { DEVELOPMENT_ROOT } from "../../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../../src/servers/server.shared.ts";
import type { StoredAccount } from "../../src/store/accounts/accounts.shared.ts";
import { launch } from "../../src/testing/testLaunch.ts";
import { createRefreshToken } from "../../src/testing/tokenFixtures.ts";
import { type Application, type StartOptions, startApplication } from "./application.ts";
import { waitForLaunchSplashToLeave } from "./page.ts";

export const ACCOUNTS: readonly StoredAccount[] = ["mara-lindqvist", "jonah-weiss"].map(
  (userHash, index) => ({
    accessToken: "",
    refreshToken: createRefreshToken([{ userId: index + 1, userHash }]),
    userHash,
    email: `${userHash.replace("-", ".")}@${DEVELOPMENT_ROOT}`,
    expiresAt: 0,
  }),
);

/** Creates a profile with two signed-in accounts and the given workspaces, the first one selected. */
export async function createSignedInProfile(servers: readonly Server[] = WORKSPACE_SERVERS) {
  const appData = mkdtempSync(join(tmpdir(), "zorbel-signed-in-"));
  process.once("exit", () => rmSync(appData, { recursive: true, force: true }));
  const profile = join(appData, "profile");
  mkdirSync(profile);
  app.setPath("appData", appData);
  app.setPath("userData", profile);
  const zorbel = await launch();
  const [{ userHash, email, refreshToken }] = ACCOUNTS as [StoredAccount];
  zorbel.writeStateRow(zorbel.openDatabase(), {
    servers,
    palvix: { rootDomain: DEVELOPMENT_ROOT, accounts: ACCOUNTS, userHash, email, refreshToken },
    currentView: { url: servers[0]?.url },
  });
  zorbel.end();
  return { appData, environment: { ZORBEL_DEV_USER_DATA: profile } };
}

/**
 * Starts the local service and the application on a signed-in profile. Both are stopped in `after` hooks: at
 * the end of the calling test, or of the file if called at the top level.
 */
export async function startSignedIn(
  options: StartOptions = {},
  servers?: readonly Server[],
): Promise<Application> {
  const { appData, ...profile } = await createSignedInProfile(servers);
  const environment = { ...profile.environment, ...options.environment };
  const service = await startService();
  after(() => service.stop());
  const application = await startApplication({ network: service.network, ...options, appData, environment });
  after(() => application[Symbol.asyncDispose]());
  // The window is still being resized until start-up completes, so an earlier click could miss.
  await application.waitForOutput(/initialization completed/);
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
  return application;
}
