/*
 * Times full saves, single-title saves and loads of a large generated state, and reports each as a
 * ratio to the plain JSON cost, so that results depend less on the machine's speed. The steps
 * build on each other: the profile path is set before anything opens the database, the store is
 * filled before the snapshot is taken, and the loading rounds read back what the earlier saves
 * left behind.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app } from "electron";
import { becomeReady } from "../../runtime/shell/application/readiness.ts";
import { createRandomId } from "../lang/randomId.shared.ts";
import type { Server, ServerTab } from "../servers/server.shared.ts";
import { SERVER_TAB_TITLE_UPDATED, SERVERS_LOADED } from "../store/actions.shared.ts";
import { dispatch, getState, markStoreReady } from "../store/store.shared.ts";
import { openDatabase } from "./database/database.ts";
import { mergePersistableValues } from "./loadState.ts";
import { getPersistableSnapshot } from "./persistableState.ts";
import { flushPendingStatePersistence, persistValues, persistValuesSoon } from "./persistence.ts";

const WORKSPACES = 100;
const TABS = 128;
const ROUNDS = 15;

function createWorkspace(number: number): Server {
  const url = `https://workspace-${number}.palvix.example/`;
  const tabs = Array.from({ length: TABS }, (_, index): ServerTab => {
    const tabUrl = `${url}documents/${index}/edit`;
    return {
      id: createRandomId(),
      title: `Document ${index}`,
      url: tabUrl,
      originalUrl: tabUrl,
      active: false,
    };
  });
  return {
    url,
    workspaceUserId: number,
    subdomain: `workspace-${number}`,
    title: `Workspace ${number}`,
    tabs,
  };
}

/**
 * Returns the median, index 7 of 15 sorted times, so a few slow rounds do not shift the result.
 * Synchronous callbacks work too, because `await` accepts plain values.
 */
async function measure(run: (round: number) => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const startedAt = performance.now();
    await run(round);
    times.push(performance.now() - startedAt);
  }
  return times.sort((left, right) => left - right)[Math.floor(ROUNDS / 2)]!;
}

/**
 * Measures main-thread time for saving and loading, relative to `JSON.stringify` and `JSON.parse` of the same
 * state.
 */
export default async function benchPersistence() {
  const profile = mkdtempSync(join(tmpdir(), "zorbel-bench-"));
  app.setPath("userData", profile);
  becomeReady();
  markStoreReady();
  const servers = Array.from({ length: WORKSPACES }, (_, index) => createWorkspace(index + 1));
  dispatch({ type: SERVERS_LOADED, payload: { servers, selected: null } });

  const snapshot = getPersistableSnapshot();
  const text = await measure(() => JSON.stringify(snapshot));
  // A different `skippedUpdateVersion` in each round keeps `persistValues` from finding the values
  // unchanged and skipping the write. The cloning happens here, outside the measured time.
  const states = Array.from({ length: ROUNDS }, (_, round) => ({
    ...structuredClone(snapshot),
    skippedUpdateVersion: String(round),
  }));
  const whole = await measure((round) => persistValues(states[round]!));

  const { id: serverUrl = "", tabs = [] } = getState().servers[WORKSPACES / 2]!;
  // The last round above left "14" as the skipped version in the saved row. Saving the store's own
  // state first means that the rounds below differ from the row by one title only.
  persistValues(getPersistableSnapshot());
  const title = await measure((round) => {
    const payload = { serverUrl, tabId: tabs[0]!.id, title: `Title ${round}` };
    dispatch({ type: SERVER_TAB_TITLE_UPDATED, payload });
    // Flushing at once keeps the 400 ms debounce out of the measurement. The flush takes the
    // pending save, so the empty callback is never called.
    persistValuesSoon(getPersistableSnapshot(), () => {});
    flushPendingStatePersistence();
  });

  const savedText = JSON.stringify(snapshot);
  const parsing = await measure(() => JSON.parse(savedText));
  // Includes the save after loading, because `saveEveryChange` also starts with one.
  const loading = await measure(async () => {
    await mergePersistableValues();
    persistValues(getPersistableSnapshot());
  });

  // Close the database before deleting its directory, as some platforms refuse to remove open
  // files.
  openDatabase().close();
  rmSync(profile, { recursive: true });
  const describe = (milliseconds: number) =>
    `${milliseconds.toFixed(1)} ms; the JSON text of ${WORKSPACES} workspaces with ${TABS} tabs takes ${text.toFixed(1)} ms`;
  return [
    { name: "Saving a completely changed state", ratio: whole / text, detail: describe(whole) },
    { name: "Changing and saving one tab title", ratio: title / text, detail: describe(title) },
    {
      name: "Loading the saved state at start-up",
      ratio: loading / parsing,
      detail: `${loading.toFixed(1)} ms; parsing its JSON text takes ${parsing.toFixed(1)} ms`,
    },
  ];
}
