import { join } from "node:path";
import { app } from "electron";
import type { SignInParameters } from "../../../service/authority/appSignIn.ts";
import { chooseAccount } from "../../../service/scriptedSignIn.ts";
import type { Service } from "../../../service/service.ts";
import type { User } from "../../../service/users.ts";
import type { PalvixState } from "../../../src/store/accounts/accounts.shared.ts";
import type { RootState } from "../../../src/store/rootState.shared.ts";
import { launch } from "../../../src/testing/testLaunch.ts";
import type { Application } from "../application.ts";

/** Returns the main process's state as the root page would receive it. */
export async function readState(application: Application): Promise<RootState> {
  const page = await application.page("index.html");
  return page.evaluate<RootState>(`desktopIpc.invoke("action-bus/get-initial-state")`);
}

/** Waits until exactly these users are signed in, and no sign-in or sync is under way. */
export async function waitForAccounts(application: Application, ...users: readonly User[]): Promise<void> {
  const wanted = users.map(({ userHash }) => userHash).join();
  await application.waitFor(`the accounts to be "${wanted}"`, async () => {
    const { accounts, pendingLogin, isSyncing } = (await readState(application)).palvix;
    return !pendingLogin && !isSyncing && accounts.map(({ userHash }) => userHash).join() === wanted;
  });
}

/** Picks an item from the menu at the end of the tab bar. */
export async function pickFromTopBarMenu(application: Application, item: string): Promise<void> {
  await (await application.page("index.html")).click('button[aria-label="Settings and more"]');
  await application.waitFor("the menu", () => application.automation.menus.readOpen());
  await application.automation.menus.pick("open", item);
}

/** Opens the database of a stopped application whose profile came from `createSignedInProfile`. */
export async function openSavedAccounts({ appData }: Application) {
  app.setPath("appData", appData);
  app.setPath("userData", join(appData, "profile"));
  const zorbel = await launch();
  const { accounts = [], pendingLogin } = (zorbel.getPersistedValues().palvix ?? {}) as Partial<PalvixState>;
  return {
    accounts,
    pendingLogin,
    jobs: zorbel.readPersistedPalvixRevocationJobs(),
    saveJobs: zorbel.persistPalvixRevocationJobs,
    [Symbol.dispose]: zorbel.end,
  };
}

/** Signs in at the service without a browser, and returns the link that a browser would open afterwards. */
export async function createCallbackLink(
  service: Service,
  signInUrl: string,
  users: readonly User[],
): Promise<string> {
  const url = new URL(signInUrl);
  const { searchParams } = new URL(url.searchParams.get("redirect_url") ?? url);
  const parameters = Object.fromEntries(searchParams) as SignInParameters;
  const code = await chooseAccount(
    service.handle,
    url.hostname,
    parameters,
    users.map(({ userHash }) => userHash),
  );
  const fragment = new URLSearchParams({ app_auth_code: code, app_pkce: "1", state: parameters.state });
  return `ai.palvix.desktop://auth-callback#${fragment}`;
}
