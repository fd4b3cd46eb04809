import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app } from "electron";
import { becomeReady } from "../../runtime/shell/readiness.ts";
import { freshModules } from "./freshModules.ts";

/* For tests of what outlives the process. Each launch loads the modules afresh over the same profile. */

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
    /** Ends the launch as a killed process would: nothing is flushed, the connection is gone. */
    end: () => database.openDatabase().close(),
  };
}

/** A launch whose store holds the saved state, and whose changes are saved. */
export async function start() {
  const zorbel = await launch();
  const { load } = zorbel;
  const store = await load<typeof import("../store/store.shared.ts")>("../store/store.shared.ts");
  const loading = await load<typeof import("../state/loadState.ts")>("../state/loadState.ts");
  store.markStoreReady();
  const { didRepairCorruptState } = await loading.mergePersistableValues();
  loading.watchAndPersistChanges({ allowWrites: true });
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

/** Everything that was sealed on this machine becomes unreadable, as after a reset of the keychain. */
export function loseCredentialKey(test: RunningTest): void {
  const keychain = app.getPath("appData");
  app.setPath("appData", mkdtempSync(join(app.getPath("userData"), "keychain-")));
  test.after(() => app.setPath("appData", keychain));
}

/** An empty profile for one test. */
export function useNewProfile(test: RunningTest): string {
  const profile = mkdtempSync(join(tmpdir(), "zorbel-state-"));
  test.after(() => rmSync(profile, { recursive: true, force: true }));
  app.setPath("userData", profile);
  return profile;
}
