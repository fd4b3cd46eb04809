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

/** Where an application finds two people signed in and these workspaces, the first of them selected. */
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
 * The application with two people signed in and the small Palvix's workspaces in its window. It is there for all
 * tests of the file that calls this, and gone after them.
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
  // Until then the window is still being given its size, and a click may miss.
  await application.waitForOutput(/initialization completed/);
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
  return application;
}
