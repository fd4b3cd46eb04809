import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app } from "electron";
import { becomeReady } from "../../runtime/shell/application/readiness.ts";
import { freshModules } from "./freshModules.ts";

/* Support for persistence tests. Each launch loads fresh module instances on the same profile. */

becomeReady();

export async function launch() {
  const load = freshModules(import.meta.url);
  const { registerLoggerSink } = await load<typeof import("../logging/logger.shared.ts")>(
    "../logging/logger.shared.ts",
  );
  const log: string[] = [];
  registerLoggerSink({ onLog: (level, _scope, values) => log.push(`${level}: ${values[0]}`) });
  const database = await load<typeof import("../state/database/database.ts")>(
    "../state/database/database.ts",
  );
  return {
    load,
    log,
    ...database,
    ...(await load<typeof import("../state/database/rows.ts")>("../state/database/rows.ts")),
    ...(await load<typeof import("../state/credentials/protectedValues.ts")>(
      "../state/credentials/protectedValues.ts",
    )),
    ...(await load<typeof import("../state/credentials/signInRows.ts")>(
      "../state/credentials/signInRows.ts",
    )),
    ...(await load<typeof import("../state/database/stateRow.ts")>("../state/database/stateRow.ts")),
    ...(await load<typeof import("../state/persistence.ts")>("../state/persistence.ts")),
    ...(await load<typeof import("../state/settings/startupSettings.ts")>(
      "../state/settings/startupSettings.ts",
    )),
    ...(await load<typeof import("../state/settings/overriddenSettings.ts")>(
      "../state/settings/overriddenSettings.ts",
    )),
    /** Simulates a killed process: closes the database connection without flushing pending changes. */
    end: () => database.openDatabase().close(),
  };
}

/** Like `launch`, but also loads the saved state into the store and starts persisting changes. */
export async function start({ onRepeatedFailure = () => {} } = {}) {
  const zorbel = await launch();
  const { load } = zorbel;
  const store = await load<typeof import("../store/store.shared.ts")>("../store/store.shared.ts");
  const loading = await load<typeof import("../state/loadState.ts")>("../state/loadState.ts");
  store.markStoreReady();
  const { didRepairCorruptState } = await loading.mergePersistableValues();
  loading.watchAndPersistChanges({ allowWrites: true, onRepeatedFailure });
  return {
    ...zorbel,
    ...store,
    ...(await load<typeof import("../state/settings/settings.shared.ts")>(
      "../state/settings/settings.shared.ts",
    )),
    ...(await load<typeof import("../state/settings/currentView.shared.ts")>(
      "../state/settings/currentView.shared.ts",
    )),
    ...(await load<typeof import("../state/settings/workspaceSettings.shared.ts")>(
      "../state/settings/workspaceSettings.shared.ts",
    )),
    ...(await load<typeof import("../state/settings/updateSettings.shared.ts")>(
      "../state/settings/updateSettings.shared.ts",
    )),
    ...(await load<typeof import("../state/accountActions.ts")>("../state/accountActions.ts")),
    ...(await load<typeof import("../state/persistableState.ts")>("../state/persistableState.ts")),
    didRepairCorruptState,
  };
}

interface RunningTest {
  after(callback: () => void): void;
}

/** Simulates a keychain reset: values encrypted earlier cannot be decrypted for the rest of the test. */
export function loseCredentialKey(test: RunningTest): void {
  const keychain = app.getPath("appData");
  app.setPath("appData", mkdtempSync(join(app.getPath("userData"), "keychain-")));
  test.after(() => app.setPath("appData", keychain));
}

/** Points `userData` at an empty folder that is removed after the test. */
export function useNewProfile(test: RunningTest): string {
  const profile = mkdtempSync(join(tmpdir(), "zorbel-state-"));
  test.after(() => rmSync(profile, { recursive: true, force: true }));
  app.setPath("userData", profile);
  return profile;
}
