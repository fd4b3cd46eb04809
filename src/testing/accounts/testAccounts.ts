import { after, type TestContext } from "node:test";
import { net } from "electron";
import type { SignedInAccount } from "../../../service/scriptedSignIn.ts";
import { startService } from "../../../service/service.ts";
import { createSignedInState } from "../../../service/signedInState.ts";
import { DEVELOPMENT_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { launch, start, useNewProfile } from "../testLaunch.ts";

/* Support for account tests: the real store and database, against the local service in this process. */

export const service = await startService();
after(() => service.stop());

/** The root page, as the sender of a request. */
export const PAGE = { id: 1 };

/** Returns two accounts that share one session and refresh token. */
export async function signInLinked(
  first: string,
  second: string,
): Promise<[SignedInAccount, SignedInAccount]> {
  const account = await service.signIn(first, { linked: [second] });
  return [
    account,
    { ...account, userHash: second, email: "linked@example.com", accessToken: "", expiresAt: 0 },
  ];
}

/** Saves the accounts to a new profile. */
export async function saveAccounts(
  test: TestContext,
  accounts: readonly SignedInAccount[],
  servers: readonly Server[] = [],
) {
  // biome-ignore lint/correctness/useHookAtTopLevel: not a React hook
  useNewProfile(test);
  const zorbel = await launch();
  zorbel.writeStateRow(zorbel.openDatabase(), createSignedInState(DEVELOPMENT_ROOT, accounts, servers));
  zorbel.end();
}

function connectToService(test: TestContext) {
  const network = { isOffline: false, beforeAnswer: undefined as (() => unknown) | undefined };
  test.mock.method(net, "fetch", async (input: string, init?: RequestInit) => {
    if (network.isOffline) throw new Error("net::ERR_INTERNET_DISCONNECTED");
    const { beforeAnswer } = network;
    network.beforeAnswer = undefined;
    const response = await service.handle(new Request(input, init));
    await beforeAnswer?.();
    return response;
  });
  return network;
}

/** Starts on the current profile. `network.beforeAnswer` runs once, while the next answer is on its way. */
export async function startAccounts(test: TestContext) {
  const zorbel = await start();
  const load = <Module>(name: string) => zorbel.load<Module>(`../palvix/accounts/${name}.ts`);
  const rotationsBefore = service.authority.rotations.length;
  return {
    ...zorbel,
    ...(await load<typeof import("../../palvix/accounts/accountDiscovery.ts")>("accountDiscovery")),
    ...(await load<typeof import("../../palvix/accounts/pageActions.ts")>("pageActions")),
    ...(await load<typeof import("../../palvix/accounts/pendingLogin.ts")>("pendingLogin")),
    ...(await load<typeof import("../../palvix/accounts/seedRequests.ts")>("seedRequests")),
    ...(await load<typeof import("../../palvix/accounts/sessionResolution.ts")>("sessionResolution")),
    ...(await load<typeof import("../../palvix/accounts/signOut.ts")>("signOut")),
    ...(await load<typeof import("../../palvix/accounts/restore/sessionRestore.ts")>(
      "restore/sessionRestore",
    )),
    network: connectToService(test),
    readAccounts: () => zorbel.getState().palvix.accounts,
    listUsers: () => zorbel.getState().palvix.accounts.map(({ userHash }) => userHash),
    listRotations: () => service.authority.rotations.slice(rotationsBefore),
    /** Makes every later write of the state row fail. */
    failStateWrites: () =>
      zorbel
        .openDatabase()
        .exec(
          "CREATE TEMP TRIGGER full BEFORE INSERT ON kv WHEN NEW.key = 'state' BEGIN SELECT RAISE(FAIL, 'disk full'); END",
        ),
  };
}

export async function startWithAccounts(
  test: TestContext,
  accounts: readonly SignedInAccount[],
  servers?: readonly Server[],
) {
  await saveAccounts(test, accounts, servers);
  return startAccounts(test);
}
