/*
 * Plays random tab work against an application whose pages are crashed, closed and hung at the
 * same time, and compares the application's tabs with a model after each step. The model is
 * workspaces and selected, which the step functions update along with their clicks. Work and
 * trouble run side by side, with random sequences of their own so that neither shifts the other's.
 * Then the trouble ends, each workspace must become usable again and give up its tabs, and the
 * recorded page events are checked for their order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import type { WorkspaceViewEvent } from "../src/ipc/workspaceViewEvent.shared.ts";
import { MS_PER_MINUTE, sleep } from "../src/lang/time.shared.ts";
import { HOME_TAB_ID, type Server } from "../src/servers/server.shared.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { getActiveTabId } from "../src/servers/workspaceTabs.shared.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { createRandom, type Random } from "./support/random.ts";
import { startSignedIn } from "./support/signedIn.ts";

/* Somebody opens, switches and closes tabs while their pages are killed, hung and closed. `SEED` repeats a run. */

const TROUBLE_MS = 15_000;
const MAX_TABS = 4;

const seed = Number(process.env.SEED ?? Date.now() % 1_000_000);
const servers = WORKSPACE_SERVERS.slice(0, 2);
const recorder = fileURLToPath(new URL("fixtures/logPageMessages.ts", import.meta.url));
const application = await startSignedIn({ environment: { NODE_OPTIONS: `--import=${recorder}` } }, servers);
const { automation } = application;
const window = await application.page("index.html");
/**
 * Not a constant, because the function belongs to the page whose clock was taken over:
 * killWindowPage has to replace it with one for the new page.
 */
let letTimePass = await takeOverClock(window);

/** What the person has made. */
const workspaces = servers.map((server) => ({
  serverId: getServerId(server),
  tabs: [] as string[],
  active: HOME_TAB_ID,
}));
let selected = workspaces[0]!;

/**
 * JSON.stringify makes a quoted string literal of the selector, so that one with quotes of its
 * own, such as [aria-label="Home"], survives inside the expression.
 */
const find = (selector: string, index = 0) =>
  `document.querySelectorAll(${JSON.stringify(selector)})[${index}]`;
/** Quicker than a hand, so that the next step meets the last one half done. */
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

async function answerQuestions(random: Random): Promise<void> {
  for (const { id, buttons } of await automation.messageBoxes.list()) {
    const button = buttons.includes("Wait") ? random.pick(buttons) : 0;
    // The question about a page that hung goes by itself when that page answers.
    await automation.messageBoxes.answer(id, { button }).catch(() => {});
  }
}

async function openTab(): Promise<void> {
  if (selected.tabs.length === MAX_TABS) return;
  await click(".new-tab button");
  // The application makes up the id, so the model learns it from the end of the list. If the click
  // had opened nothing beside existing tabs, a known id would come back and the assertion below
  // would fail.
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

/** An answer doesn't hold for a page that was replaced meanwhile: then the person has to ask again. */
async function closeTab(tabId: string, random: Random): Promise<void> {
  const index = selected.tabs.indexOf(tabId);
  // The element itself is kept, not its index: once the tab has gone, its right neighbour moves to
  // that index, and a repeated click would close that one too. The void keeps the element out of
  // the result.
  await window.evaluate(`void (globalThis.cross = ${find(".tab-close", index)})`);
  await application.waitFor("the tab to close", async () => {
    await answerQuestions(random);
    return window.evaluate("cross.click(), !cross.isConnected");
  });
  selected.tabs.splice(index, 1);
  // After the splice, index points at the former right neighbour. With tabs a, b and c, closing
  // the active b selects c, closing the active c selects b, and closing a tab that was the last
  // one left selects Home.
  if (selected.active === tabId)
    selected.active = selected.tabs[index] ?? selected.tabs.at(-1) ?? HOME_TAB_ID;
}

async function showWorkspace(workspace: typeof selected): Promise<void> {
  await click(".workspace-button", workspaces.indexOf(workspace));
  selected = workspace;
}

async function killWindowPage(): Promise<void> {
  await automation.pages.crash(window.id);
  // The absence of letTimePass tells the new page from the old one, whose clock was taken over.
  // The tab bar shows that the new page has drawn its content.
  await window.waitFor(`!globalThis.letTimePass && Boolean(${find(".tab-bar")})`);
  letTimePass = await takeOverClock(window);
}

async function work(random: Random, durationMs: number): Promise<void> {
  // Opening and showing a tab each stand twice in this list of seven, so each is 2 of the 7
  // entries to pick from, and the other steps are 1 of 7.
  const steps = [
    openTab,
    openTab,
    () => showTab(random.pick([HOME_TAB_ID, ...selected.tabs])),
    () => showTab(random.pick([HOME_TAB_ID, ...selected.tabs])),
    () => selected.tabs.length > 0 && closeTab(random.pick(selected.tabs), random),
    () => showWorkspace(random.pick(workspaces)),
    () => letTimePass(random.below(8 * MS_PER_MINUTE)),
  ];
  for (const end = performance.now() + durationMs; performance.now() < end; await sleep(random.below(200))) {
    await answerQuestions(random);
    await random.pick(steps)();
    assert.deepEqual(await readTabs(), workspaces);
    assert.ok(
      (await listViews()).filter(({ window }) => window !== undefined).length <= 1,
      "one view at a time",
    );
  }
}

async function makeTrouble(random: Random, signal: AbortSignal): Promise<void> {
  // It ends by itself: a page in the middle of a load may be told to stop before it has begun.
  const hang = (id: number) =>
    automation.pages.evaluate(id, `while (Date.now() < ${Date.now() + random.below(2000)});`);
  for (; !signal.aborted; await sleep(random.below(800))) {
    const views = await listViews();
    const shown = views.filter(({ window }) => window !== undefined);
    // The shown view is listed two more times. With four views, one of them shown, there are six
    // entries and three of them are the shown one, so half of the entries lead to it.
    const victim = random.pick([...views, ...shown, ...shown]);
    const strike = random.pick([automation.pages.crash, automation.pages.close, hang]);
    // It may be gone by then.
    if (victim) strike(victim.id).catch(() => {});
  }
}

/** With no more help than the button on the page that says what went wrong. */
async function waitUntilUsable(random: Random): Promise<void> {
  const view = JSON.stringify({ serverId: selected.serverId, tabId: selected.active });
  await application.waitFor(`a page to work with in ${view}`, async () => {
    await answerQuestions(random);
    await window.evaluate(`${find(".notice button")}?.click()`);
    const shown = (await listViews()).find(({ window }) => window !== undefined);
    return (
      shown &&
      !shown.crashed &&
      // Only the view that is shown gives its address.
      (await window.evaluate(`!${find(".loading-bar")} && desktopIpc.invoke("wcv/copy-url", ${view})`)) &&
      automation.pages.evaluate(shown.id, `Boolean(${find(".side")})`)
    );
  });
}

/** For each event, the stages of a view's load in which it can come, and the stage that it leads to. */
const ORDER: Readonly<Record<string, readonly [after: readonly string[] | "any", next: string]>> = {
  "did-start-navigation": ["any", "started"],
  "did-navigate": [["started"], "committed"],
  "dom-ready": [["committed"], "ready"],
  "did-finish-load": [["ready"], "finished"],
  "render-process-gone": ["any", "gone"],
  discarded: [["started", "committed", "ready", "finished"], "put away"],
};

function checkOrderOfEvents(): void {
  const stages = new Map<string, string>();
  const seen = new Map<string, string[]>();
  for (const [, json] of application.output.matchAll(/^A page received wcv\/event: (.*)$/gm)) {
    const [{ key, event }] = JSON.parse(json!) as [WorkspaceViewEvent];
    seen.set(key, [...(seen.get(key) ?? []), event]);
    // Events that aren't in ORDER give an empty pair and are skipped, though seen keeps them for
    // the message. As an example, dom-ready fails while the stage is started, because it may come
    // only after committed.
    const [after, next] = ORDER[event] ?? [];
    const stage = stages.get(key) ?? "none";
    // A new page of the window is told again how the last load ended.
    if (!after || !next || stage === next) continue;
    assert.ok(after === "any" || after.includes(stage), `${key}: ${seen.get(key)!.slice(-12).join(", ")}`);
    stages.set(key, next);
  }
  // There are two workspaces, so at least three views must have had events. Without this, output
  // in which no line matched would pass.
  assert.ok(stages.size > workspaces.length, "events were seen");
}

test(`whatever befalls their pages, the tabs are the user's and no view is left behind (SEED=${seed})`, async () => {
  const random = createRandom(seed);
  await automation.pages.setPatience(300);
  const calm = new AbortController();
  const trouble = makeTrouble(createRandom(seed + 1), calm.signal);
  try {
    const before = random.below(TROUBLE_MS);
    await work(random, before);
    await killWindowPage();
    await work(random, TROUBLE_MS - before);
  } finally {
    // Aborting and awaiting in the finally block ends the loop even if a step has failed, and no
    // new strike falls while the workspaces are checked afterwards.
    calm.abort();
    await trouble;
  }

  await automation.pages.setPatience(MS_PER_MINUTE);
  for (const workspace of workspaces) {
    await showWorkspace(workspace);
    await waitUntilUsable(random);
    while (workspace.tabs.length > 0) await closeTab(random.pick(workspace.tabs), random);
    await waitUntilUsable(random);
  }
  assert.deepEqual(await readTabs(), workspaces);
  await application.waitFor("only the homes", async () => (await listViews()).length === workspaces.length);
  checkOrderOfEvents();
  assert.doesNotMatch(application.output, /uncaught|unhandled/i);
});
