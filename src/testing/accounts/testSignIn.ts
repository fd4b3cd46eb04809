import type { ExchangeRequest } from "../../palvix/signIn/exchange/codeExchange.ts";
import type { ExchangedSession } from "../../palvix/signIn/exchange/exchangeResponse.ts";
import { start } from "../testLaunch.ts";
import { createAccessToken, createRefreshToken } from "./tokenFixtures.ts";

/* Runs the browser sign-in on a real profile, with a scripted presenter, exchange and revocation. */

const USERS = [{ userId: 1, userHash: "ada" }];

export const EXCHANGED_SESSION: ExchangedSession = {
  accessToken: createAccessToken(USERS),
  refreshToken: createRefreshToken(USERS),
  userHash: "ada",
  email: null,
  expiresAt: 4_000_000_000_000,
};

type ScriptedExchange = PromiseWithResolvers<ExchangedSession> & {
  request: ExchangeRequest;
  signal: AbortSignal;
};

export async function startSignIn() {
  const zorbel = await start();
  const { load } = zorbel;
  const { setUpTranslator } = await load<typeof import("../../i18n/translate.shared.ts")>(
    "../i18n/translate.shared.ts",
  );
  const { AppAuthLoopback } = await load<typeof import("../../palvix/signIn/loopback/loopbackServer.ts")>(
    "../palvix/signIn/loopback/loopbackServer.ts",
  );
  const { createSignInAttempts } = await load<typeof import("../../palvix/signIn/signInAttempts.ts")>(
    "../palvix/signIn/signInAttempts.ts",
  );
  const { createSignInCallbacks } = await load<typeof import("../../palvix/signIn/signInCallbacks.ts")>(
    "../palvix/signIn/signInCallbacks.ts",
  );
  await setUpTranslator();

  const presented: string[] = [];
  const settled: string[] = [];
  const exchanges: ScriptedExchange[] = [];
  /** The users of each revoked session. */
  const revocations: string[][] = [];
  const revocationQueue = { isWritable: true };
  const loopback = new AppAuthLoopback();
  const attempts = createSignInAttempts(loopback);
  attempts.setPalvixOAuthPresenter({
    present: async (_url, { state }) => void presented.push(state),
    onSettled: (state) => settled.push(state),
  });
  const callbacks = createSignInCallbacks({
    pending: attempts.pending,
    exchangeCode(request, _code, signal) {
      exchanges.push({ ...Promise.withResolvers(), request, signal });
      return exchanges.at(-1)!.promise;
    },
    queueRevocations(sessions) {
      if (!revocationQueue.isWritable) throw new Error("The queue cannot be written");
      revocations.push(sessions.map(({ userHash }) => userHash));
    },
  });

  return {
    ...zorbel,
    ...attempts,
    ...callbacks,
    ...(await load<typeof import("../../palvix/signIn/signInErrors.ts")>("../palvix/signIn/signInErrors.ts")),
    loopback,
    presented,
    settled,
    exchanges,
    revocations,
    revocationQueue,
    /** Starts a sign-in. `outcome` resolves to its session, or to its error as text. */
    begin(rootDomain = zorbel.getState().palvix.rootDomain) {
      const outcome = attempts.authenticateWithOAuthInBrowser(rootDomain, "google").catch(String);
      return { outcome, state: presented.at(-1)! };
    },
    sendCode: (state: string) =>
      callbacks.consumePalvixOAuthLoopbackCallback(
        new URLSearchParams({ app_auth_code: "c".repeat(32), app_pkce: "1", state }),
      ),
    /** Describes each stored checkpoint as "waiting", "code" or "cancelled". */
    listCheckpoints: () =>
      zorbel
        .readPersistedPalvixOAuthRequests()
        .map(
          ({ callbackCode, cancelledAt }) =>
            (cancelledAt && "cancelled") || (callbackCode ? "code" : "waiting"),
        ),
    setDiskWritable: (isWritable: boolean) =>
      zorbel.openDatabase().exec(`PRAGMA query_only = ${!isWritable}`),
  };
}
