import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app } from "electron";
import { becomeReady } from "../../runtime/shell/readiness.ts";
import { createRandomId } from "../lang/randomId.shared.ts";
import type { Server, ServerTab } from "../servers/server.shared.ts";
import { SERVER_TAB_TITLE_UPDATED, SERVERS_LOADED } from "../store/actions.shared.ts";
import { dispatch, getState, markStoreReady } from "../store/store.shared.ts";
import { openDatabase } from "./database.ts";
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

function measure(run: (round: number) => void): number {
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    const startedAt = performance.now();
    run(round);
    return performance.now() - startedAt;
  });
  return times.sort((left, right) => left - right)[Math.floor(ROUNDS / 2)]!;
}

/** What a save costs the main process's thread, against writing the same values as JSON text. */
export default async function benchPersistence() {
  const profile = mkdtempSync(join(tmpdir(), "zorbel-bench-"));
  app.setPath("userData", profile);
  becomeReady();
  markStoreReady();
  const servers = Array.from({ length: WORKSPACES }, (_, index) => createWorkspace(index + 1));
  dispatch({ type: SERVERS_LOADED, payload: { servers, selected: null } });

  const snapshot = getPersistableSnapshot();
  const text = measure(() => JSON.stringify(snapshot));
  const states = Array.from({ length: ROUNDS }, (_, round) => ({
    ...structuredClone(snapshot),
    skippedUpdateVersion: String(round),
  }));
  const whole = measure((round) => persistValues(states[round]!));

  const { id: serverUrl = "", tabs = [] } = getState().servers[WORKSPACES / 2]!;
  persistValues(getPersistableSnapshot());
  const title = measure((round) => {
    const payload = { serverUrl, tabId: tabs[0]!.id, title: `Title ${round}` };
    dispatch({ type: SERVER_TAB_TITLE_UPDATED, payload });
    persistValuesSoon(getPersistableSnapshot(), () => {});
    flushPendingStatePersistence();
  });

  openDatabase().close();
  rmSync(profile, { recursive: true });
  const describe = (milliseconds: number) =>
    `${milliseconds.toFixed(1)} ms; the JSON text of ${WORKSPACES} workspaces with ${TABS} tabs takes ${text.toFixed(1)} ms`;
  return [
    { name: "Saving a state that is new throughout", ratio: whole / text, detail: describe(whole) },
    { name: "Changing and saving one tab title", ratio: title / text, detail: describe(title) },
  ];
}
