/*
 * Measures how the reducer's running time grows with the number of workspaces. The same number of
 * actions runs against 10 and against 100 workspaces, so a ratio near 1 means that the cost of an
 * action hardly depends on the count. States and actions are built before the clock starts.
 */
import type { Server } from "../../servers/server.shared.ts";
import * as actions from "../actions.shared.ts";
import { servers } from "./serversReducer.shared.ts";

const ACTIONS = 10_000;
const TABS = 50;

function createWorkspaces(count: number): readonly Server[] {
  const stored = Array.from({ length: count }, (_, index) => {
    const url = `https://workspace-${index}.palvix.example/`;
    const tabs = Array.from({ length: TABS }, (_, tab) => ({ id: `tab-${tab}`, url: `${url}board/${tab}` }));
    const id = `palvix:workspace-user:${index + 1}:workspace-${index}.palvix.example`;
    return { id, url, title: `Workspace ${index}`, workspaceUserId: index + 1, lastPath: `${url}home`, tabs };
  });
  // Goes through the reducer so that the timed run starts from a state the reducer itself
  // produced.
  return servers(undefined, { type: actions.SERVERS_LOADED, payload: { servers: stored } });
}

/** Generates ten actions per workspace, cycling through the workspaces. */
function createActions(workspaces: readonly Server[]): readonly actions.DesktopAction[] {
  return Array.from({ length: ACTIONS }, (_, step) => {
    // Steps 0 to 9 form round 0 and use workspace 0; step 10 starts round 1 with the next one.
    const round = Math.floor(step / 10);
    // Actions refer to the workspace by its id, held here in `url`; `origin` serves to build page
    // URLs.
    const { id: url, url: origin } = workspaces[round % workspaces.length]!;
    // `known` is one of the 50 loaded tabs, and round 50 returns to `tab-0`. `added` is new in
    // each round and is removed within it, so tab lists do not keep growing.
    const [known, added] = [`tab-${round % TABS}`, `added-${round}`];
    const inTab = (type: string, tabId: string, rest?: object) => ({
      type,
      payload: { serverUrl: url, tabId, ...rest },
    });
    const inView = (type: string, rest: object) => ({ type, payload: { url, ...rest } });
    const mix = [
      inTab(actions.SERVER_TAB_ADDED, added, { tabUrl: `${origin}task/${round}` }),
      inTab(actions.SERVER_TAB_TITLE_UPDATED, known, { title: `Task ${round}` }),
      inTab(actions.SERVER_TAB_URL_UPDATED, known, { url: `${origin}task/${round}/comments` }),
      inTab(actions.SERVER_TAB_ACTIVATED, known),
      inTab(actions.SERVER_TAB_REMOVED, added),
      inView(actions.WORKSPACE_VIEW_UNREAD_CHANGED, { badge: round % 10 }),
      inView(actions.WORKSPACE_VIEW_PAGE_TITLE_CHANGED, { pageTitle: `(${round}) Home` }),
      inView(actions.WORKSPACE_VIEW_DID_NAVIGATE, { pageUrl: `${origin}home/${round}` }),
      inView(actions.WORKSPACE_VIEW_ATTACHED, { webContentsId: round }),
      { type: actions.PALVIX_SET_SYNC_STATE, payload: { isSyncing: round % 2 === 0 } },
    ];
    return mix[step % mix.length]!;
  });
}

function millisecondsFor(workspaceCount: number): number {
  const workspaces = createWorkspaces(workspaceCount);
  const steps = createActions(workspaces);
  const start = performance.now();
  steps.reduce(servers, workspaces);
  return performance.now() - start;
}

export default async function benchReducers() {
  // Takes the fastest of five runs, since pauses for garbage collection or compilation can only
  // add time.
  const fastest = (workspaceCount: number) =>
    Math.min(...Array.from({ length: 5 }, () => millisecondsFor(workspaceCount)));
  const few = fastest(10);
  const many = fastest(100);
  return [
    {
      name: "ten thousand actions in 100 workspaces, against the same in 10",
      ratio: many / few,
      detail: `${many.toFixed(0)} ms against ${few.toFixed(0)} ms, ${TABS} tabs in each workspace`,
    },
  ];
}
