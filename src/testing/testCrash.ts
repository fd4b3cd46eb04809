/*
 * Runs until it is killed, leaving a trail on standard output that can be compared with what the
 * next launch loads. It points Electron at the given folders, loads the saved state, prints one
 * start-up report and then enters an endless loop. Each round saves a sign-in checkpoint, signs a
 * new account in, adds its workspace, stores the round's number and sometimes signs out. That
 * stored number is where the next launch resumes counting.
 */
import { writeSync } from "node:fs";
import { app } from "electron";
import { registerLoggerSink } from "../logging/logger.shared.ts";
import { PRODUCTION_ROOT } from "../palvixProtocol/serviceHostNames.shared.ts";
import { markPalvixActionDurablyPrecommitted, persistPalvixActionDurably } from "../state/accountActions.ts";
import {
  persistPalvixOAuthRequest,
  readPersistedPalvixOAuthRequest,
} from "../state/credentials/signInRows.ts";
import { mergePersistableValues, watchAndPersistChanges } from "../state/loadState.ts";
import { flushPendingStatePersistence } from "../state/persistence.ts";
import {
  setSkippedUpdateVersion,
  skippedUpdateVersionAtom,
} from "../state/settings/updateSettings.shared.ts";
import * as actions from "../store/actions.shared.ts";
import { desktopStore, dispatch, getState, markStoreReady } from "../store/store.shared.ts";
import { createRefreshToken } from "./accounts/tokenFixtures.ts";

/*
 * The child process that crash.test.ts kills. It prints the state it loaded at start-up, then signs accounts
 * in and out and changes settings in a tight loop. Each step is printed only once it should be durable.
 */
export interface State {
  readonly accounts: readonly string[];
  readonly workspaces: readonly string[];
  readonly version: number;
}

export interface StartupReport {
  readonly state: State;
  /** Numbers of the users whose browser sign-in could be resumed from a saved checkpoint. */
  readonly checkpoints: readonly number[];
  readonly log: readonly string[];
  readonly didRepairCorruptState: boolean;
}

export interface Step {
  readonly what: "in" | "saved" | "out" | "all out";
  readonly number: number;
}

/**
 * Writes synchronously to standard output, one JSON object per line. Buffered output could be lost
 * in a kill, hiding a step that had already completed.
 */
const report = (message: StartupReport | Step) => writeSync(1, `${JSON.stringify(message)}\n`);

const [profile, keychain] = process.argv.slice(2);
app.setPath("userData", profile!);
app.setPath("appData", keychain!);

const log: string[] = [];
// Registered before the state is loaded, so that messages logged during loading reach the start-up
// report.
registerLoggerSink({ onLog: (level, _scope, values) => log.push(`${level}: ${values[0]}`) });
markStoreReady();
const { didRepairCorruptState } = await mergePersistableValues();
watchAndPersistChanges({ allowWrites: true, onRepeatedFailure() {} });

const state = {
  accounts: getState().palvix.accounts.map(({ userHash }) => userHash),
  workspaces: getState().servers.map(({ subdomain }) => subdomain!),
  version: Number(desktopStore.get(skippedUpdateVersionAtom)),
};
/**
 * Covers one number beyond the saved version, since a kill can fall after a checkpoint is written
 * but before its version is. Version 7 gives 8, 7, 6, 5 and 4.
 */
const latest = Array.from({ length: 5 }, (_, age) => state.version + 1 - age);
const checkpoints = latest.filter((number) => readPersistedPalvixOAuthRequest(`user-${number}`));
report({ state, checkpoints, log, didRepairCorruptState });

for (let number = state.version + 1; ; number += 1) {
  const userHash = `user-${number}`;
  // Saved before the login, so a kill between the two leaves a checkpoint for an account that is
  // not signed in yet.
  persistPalvixOAuthRequest({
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
  // The login is written before the store sees it, and the same action object is then marked and
  // dispatched. The "in" line can therefore be printed without waiting for the flush further down.
  persistPalvixActionDurably(login);
  markPalvixActionDurablyPrecommitted(login);
  dispatch(login);
  report({ what: "in", number });

  const server = {
    url: `https://${userHash}.palvix.example/`,
    subdomain: userHash,
    accountUserHash: userHash,
    workspaceUserId: number,
  };
  dispatch({ type: actions.PALVIX_ADD_WORKSPACE, payload: { server } });
  setSkippedUpdateVersion(String(number));
  // The workspace and the version are written with the pending changes, so "saved" must not be
  // printed before this returns.
  flushPendingStatePersistence();
  report({ what: "saved", number });

  // Sevens are tested first, so 14 signs everyone out although it is even. From 1 to 6 the odd
  // users stay and the even ones leave, then 7 clears them all.
  if (number % 7 === 0) {
    dispatch({ type: actions.PALVIX_LOGOUT_ALL });
    report({ what: "all out", number });
  } else if (number % 2 === 0) {
    dispatch({ type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash } });
    report({ what: "out", number });
  }
}
