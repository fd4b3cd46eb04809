/*
 * Runs an endless series of numbered sign-ins in the given profile and writes a line to standard
 * output after each completed step. The user, workspace and skipped version of a round all derive
 * from its number, so a printed line tells which state to look for afterwards. Both paths are set
 * before `start()` is awaited.
 */
import { writeSync } from "node:fs";
import { app } from "electron";
import { createRefreshToken } from "../palvix/tokenFixtures.ts";
import { PRODUCTION_ROOT } from "../servers/serviceHostNames.shared.ts";
import * as actions from "../store/actions.shared.ts";
import { start } from "./testLaunch.ts";

/*
 * The process that crash.test.ts kills. It signs people in and out and changes settings without a pause, and
 * says what it has done only when that is supposed to hold.
 */
const [profile, keychain] = process.argv.slice(2);
app.setPath("userData", profile!);
app.setPath("appData", keychain!);

const zorbel = await start();
/**
 * `writeSync` hands the line to the descriptor before returning, so a kill right afterwards cannot
 * lose it in a stream buffer.
 */
const say = (what: string, number: number) => writeSync(1, `${what} ${number}\n`);
/**
 * Continues after the last saved round: a stored "12" gives 13, and a new profile starts at 1.
 */
const first = Number(zorbel.desktopStore.get(zorbel.skippedUpdateVersionAtom) ?? 0) + 1;

for (let number = first; ; number += 1) {
  const userHash = `user-${number}`;
  zorbel.persistPalvixOAuthRequest({
    version: 2,
    provider: "google",
    appHandler: "ai.palvix.desktop://",
    state: userHash,
    rootDomain: PRODUCTION_ROOT,
    codeVerifier: "verifier",
    exchangeNonce: "nonce",
    refreshDeliveryVerifier: "verifier",
    createdAt: Date.now(),
    expiresAt: Date.now() + 60_000,
  });
  const login = {
    type: actions.PALVIX_LOGIN_SUCCEEDED,
    payload: {
      accessToken: "access",
      refreshToken: createRefreshToken([{ userId: number, userHash }]),
      userHash,
      email: `${userHash}@palvix.example`,
      expiresAt: 1,
    },
  } as const;
  zorbel.persistPalvixActionDurably(login);
  zorbel.markPalvixActionDurablyPrecommitted(login);
  zorbel.dispatch(login);
  say("in", number);

  const server = {
    url: `https://${userHash}.palvix.example/`,
    subdomain: userHash,
    accountUserHash: userHash,
    workspaceUserId: number,
  };
  zorbel.dispatch({ type: actions.PALVIX_ADD_WORKSPACE, payload: { server } });
  zorbel.setSkippedUpdateVersion(String(number));
  zorbel.flushPendingStatePersistence();
  say("saved", number);

  // Round 14 is divisible by both 7 and 2 and takes only this branch. Odd rounds such as 1, 3 and
  // 5 stay signed in until round 7.
  if (number % 7 === 0) {
    zorbel.dispatch({ type: actions.PALVIX_LOGOUT_ALL });
    say("all out", number);
  } else if (number % 2 === 0) {
    zorbel.dispatch({ type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash } });
    say("out", number);
  }
}
