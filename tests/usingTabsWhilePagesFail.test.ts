import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import type { WorkspaceViewEvent } from "../src/ipc/workspaceViewEvent.shared.ts";
import { MS_PER_MINUTE, sleep } from "../src/lang/time.shared.ts";
import { HOME_TAB_ID, type Server } from "../src/servers/server.shared.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { getActiveTabId } from "../src/servers/workspaceTabs.shared.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { createRandom, type Random } from "./support/random.ts";
import { startSignedIn } from "./support/signedIn.ts";

/*
 * Opens, switches and closes tabs while their pages are crashed, hung and closed. Each run makes the same random
 * choices, so that a failure can be repeated. Set ZORBEL_TEST_SEED to explore others.
 */

const DURATION_MS = 15_000;
const MAX_TABS = 4;

const seed = Number(process.env.ZORBEL_TEST_SEED ?? 1);
const servers = WORKSPACE_SERVERS.slice(0, 2);
const application = await startSignedIn({ fixtures: ["logPageMessages"] }, servers);
const { automation } = application;
const window = await application.page("index.html");
let advanceTimers = await takeOverClock(window);

/** Model of the tabs that the user's actions should have produced. */
const workspaces = servers.map((server) => ({
  serverId: getServerId(server),
  tabs: [] as string[],
  active: HOME_TAB_ID,
}));
let selected = workspaces[0]!;

const find = (selector: string, index = 0) =>
  `document.querySelectorAll(${JSON.stringify(selector)})[${index}]`;
/**
 * A DOM click is faster than simulated input, so the next step starts while this one is still in progress.
 */
const click = (selector: string, index = 0) => window.evaluate(`${find(selector, index)}.click()`);

const listViews = async () => (await automation.pages.list()).filter(({ url }) => !url.startsWith("zorbel"));

async function readTabs() {
  const state = await window.evaluate<{ servers: Server[] }>(
    `desktopIpc.invoke("action-bus/get-initial-state")`,
  );
  return state.servers.map((server) => ({
    serverId: getServerId(server),
    tabs: server.tabs?.map(({ id }) => id) ?? [],
    active: getActiveTabId(server.tabs),
  }));
}

async function answerMessageBoxes(random: Random): Promise<void> {
  for (const { id, buttons } of await automation.messageBoxes.list()) {
    const button = buttons.includes("Wait") ? random.pick(buttons) : 0;
    // The dialog for a hung page closes by itself when the page responds, so it may be gone already.
    await automation.messageBoxes.answer(id, { button }).catch(() => {});
  }
}

async function openTab(): Promise<void> {
  if (selected.tabs.length === MAX_TABS) return;
  await click(".tab-area > button");
  selected.active = (await readTabs())[workspaces.indexOf(selected)]!.tabs.at(-1)!;
  assert.ok(!selected.tabs.includes(selected.active));
  selected.tabs.push(selected.active);
}

async function showTab(tabId: string): Promise<void> {
  await (tabId === HOME_TAB_ID
    ? click('[aria-label="Home"]')
    : click(".tab-title", selected.tabs.indexOf(tabId)));
  selected.active = tabId;
}

/** Clicks until the tab closes, because a confirmation is void if the page was replaced in the meantime. */
async function closeTab(tabId: string, random: Random): Promise<void> {
  const index = selected.tabs.indexOf(tabId);
  await window.evaluate(`void (globalThis.closeButton = ${find(".tab-close", index)})`);
  await application.waitFor("the tab to close", async () => {
    await answerMessageBoxes(random);
    return window.evaluate("closeButton.click(), !closeButton.isConnected");
  });
  selected.tabs.splice(index, 1);
  if (selected.active === tabId)
    selected.active = selected.tabs[index] ?? selected.tabs.at(-1) ?? HOME_TAB_ID;
}

async function showWorkspace(workspace: typeof selected): Promise<void> {
  await click(".workspace-button", workspaces.indexOf(workspace));
  selected = workspace;
}

async function crashRootPage(): Promise<void> {
  await automation.pages.crash(window.id);
  await window.waitFor(`!globalThis.advanceTimers && Boolean(${find(".tab-bar")})`);
  advanceTimers = await takeOverClock(window);
}

async function simulateUser(random: Random, durationMs: number): Promise<void> {
  const steps = [
    openTab,
    openTab,
    () => showTab(random.pick([HOME_TAB_ID, ...selected.tabs])),
    () => showTab(random.pick([HOME_TAB_ID, ...selected.tabs])),
    () => selected.tabs.length > 0 && closeTab(random.pick(selected.tabs), random),
    () => showWorkspace(random.pick(workspaces)),
    () => advanceTimers(random.below(8 * MS_PER_MINUTE)),
  ];
  for (const end = performance.now() + durationMs; performance.now() < end; await sleep(random.below(200))) {
    await answerMessageBoxes(random);
    await random.pick(steps)();
    assert.deepEqual(await readTabs(), workspaces);
    assert.ok(
      (await listViews()).filter(({ window }) => window !== undefined).length <= 1,
      "at most one view is visible",
    );
  }
}

async function injectFaults(random: Random, signal: AbortSignal): Promise<void> {
  // The hang ends on its own, because a request to stop it could reach a loading page before it starts.
  const hang = (id: number) =>
    automation.pages.evaluate(id, `while (Date.now() < ${Date.now() + random.below(2000)});`);
  for (; !signal.aborted; await sleep(random.below(800))) {
    const views = await listViews();
    const shown = views.filter(({ window }) => window !== undefined);
    const target = random.pick([...views, ...shown, ...shown]);
    const fault = random.pick([automation.pages.crash, automation.pages.close, hang]);
    // The page may already be gone.
    if (target) fault(target.id).catch(() => {});
  }
}

/** Waits until the active tab works, only answering dialogs and clicking the error notice's button. */
async function waitUntilUsable(random: Random): Promise<void> {
  const view = JSON.stringify({ serverId: selected.serverId, tabId: selected.active });
  await application.waitFor(`a usable page in ${view}`, async () => {
    await answerMessageBoxes(random);
    await window.evaluate(`${find(".notice button")}?.click()`);
    const shown = (await listViews()).find(({ window }) => window !== undefined);
    return (
      shown &&
      !shown.crashed &&
      // "wcv/copy-url" succeeds only for the visible view.
      (await window.evaluate(`!${find(".loading-bar")} && desktopIpc.invoke("wcv/copy-url", ${view})`)) &&
      automation.pages.evaluate(shown.id, `Boolean(${find(".side")})`)
    );
  });
}

interface Progress {
  readonly isNavigating: boolean;
  /** Load stage of the current document, which continues to load until the next one replaces it. */
  readonly stage: "none" | "committed" | "ready" | "finished" | "discarded";
}

/**
 * For each view event: the progress that follows it, or false if it may not occur now. Repeats are allowed:
 * the last load's outcome is sent again to a reloaded root page.
 */
const ORDER: Readonly<Record<string, (before: Progress) => Progress | false>> = {
  "did-start-navigation": (before) => ({ ...before, isNavigating: true }),
  "did-navigate": ({ isNavigating, stage }) =>
    (isNavigating || stage === "committed") && { isNavigating: false, stage: "committed" },
  "dom-ready": (before) => ["committed", "ready"].includes(before.stage) && { ...before, stage: "ready" },
  "did-finish-load": (before) =>
    ["ready", "finished"].includes(before.stage) && { ...before, stage: "finished" },
  "render-process-gone": () => ({ isNavigating: false, stage: "none" }),
  discarded: ({ isNavigating, stage }) =>
    (isNavigating || stage !== "none") && { isNavigating: false, stage: "discarded" },
};

function checkOrderOfEvents(): void {
  const views = new Map<string, Progress>();
  const seen = new Map<string, string[]>();
  for (const [, json] of application.output.matchAll(/^A page received wcv\/event: (.*)$/gm)) {
    const [{ key, event }] = JSON.parse(json!) as [WorkspaceViewEvent];
    seen.set(key, [...(seen.get(key) ?? []), event]);
    const advance = ORDER[event];
    if (!advance) continue;
    const progress = advance(views.get(key) ?? { isNavigating: false, stage: "none" });
    assert.ok(progress, `${key}: ${seen.get(key)!.slice(-12).join(", ")}`);
    views.set(key, progress);
  }
  assert.ok(views.size > workspaces.length, "view events were recorded");
}

test("pages that crash, hang or close never change the tabs or leak a view", async () => {
  const random = createRandom(seed);
  await automation.pages.setHangTimeout(300);
  const stopFaults = new AbortController();
  const faults = injectFaults(createRandom(seed + 1), stopFaults.signal);
  try {
    const before = random.below(DURATION_MS);
    await simulateUser(random, before);
    await crashRootPage();
    await simulateUser(random, DURATION_MS - before);
  } finally {
    stopFaults.abort();
    await faults;
  }

  await automation.pages.setHangTimeout(MS_PER_MINUTE);
  for (const workspace of workspaces) {
    await showWorkspace(workspace);
    await waitUntilUsable(random);
    while (workspace.tabs.length > 0) await closeTab(random.pick(workspace.tabs), random);
    await waitUntilUsable(random);
  }
  assert.deepEqual(await readTabs(), workspaces);
  await application.waitFor(
    "only the home views to remain",
    async () => (await listViews()).length === workspaces.length,
  );
  checkOrderOfEvents();
  assert.equal(application.output.match(/^.*(uncaught|unhandled).*(\n.*){0,8}/im)?.[0], undefined);
});
