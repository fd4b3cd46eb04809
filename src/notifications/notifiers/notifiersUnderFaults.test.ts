import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Notification, powerMonitor, type WebContents } from "electron";
import { createRandom } from "../../../tests/support/random.ts";
import type {
  SimulatedCall,
  SimulatedMessage,
  SimulatedWorkspace,
} from "../../testing/notifications/simulatedPalvix.ts";
import { startTestNotifiers } from "../../testing/testNotifiers.ts";
import type { NativeCardSpec } from "../cards/nativeCards.ts";
import type { NotificationState } from "../notificationRegistry.ts";

const WORKSPACES = 3;
const ROUNDS = 400;
const SETTLE_MS = 6000;
const RING_MS = 60_000;
/** The clock moves in steps of 100 ms, and a notification can take two of them to appear. */
const STEPS_MS = 300;
/** The longest time between a message and its notification: the rooms and the setting are read first. */
const DECISION_MS = 21_000;

type Started = Awaited<ReturnType<typeof startTestNotifiers>>;
type Page = InstanceType<Started["TestWorkspacePage"]>;

interface World extends Started {
  /** The live pages of each workspace. */
  readonly pages: Page[][];
}

const isSettled = ({ loadedAt }: Page, afterMs = SETTLE_MS) =>
  loadedAt !== undefined && Date.now() - loadedAt >= afterMs;

/** Checks each notification of a notifier when it is shown, and that none is missing. */
function watchNotifications(
  t: TestContext,
  { workspaces, pages, serverIds }: World,
  registry: ReadonlyMap<string, NotificationState>,
) {
  /** Messages and items that the user was told of, each or in a summary. */
  const announced = new Set<SimulatedMessage>();
  const awaited = new Map<
    SimulatedMessage,
    { readonly workspace: SimulatedWorkspace; readonly at: number }
  >();
  const problems: string[] = [];
  let shownCount = 0;

  function announce(message: SimulatedMessage): void {
    if (announced.has(message)) problems.push(`${message.id} was announced twice`);
    announced.add(message);
  }

  /** A summary tells how many chats and items were missed, but not which. */
  function checkSummary(workspace: SimulatedWorkspace, title: string): void {
    const rooms = Map.groupBy(workspace.messages, ({ room }) => room);
    const lastMessages = [...rooms.values()].map((messages) => messages.at(-1)!);
    for (const [pattern, messages] of [
      [/in (\d+) chat/, lastMessages],
      [/(\d+) new notif/, workspace.items],
    ] as const) {
      const count = Number(pattern.exec(title)?.[1] ?? 0);
      // Includes what was read while the summary was on its way.
      const candidates = messages.filter((message) => !announced.has(message));
      if (count > candidates.length) problems.push(`"${title}" counts a message that was announced`);
      // A message that has just arrived may be too new for the summary, and gets its own notification.
      const areCounted = candidates.every(({ sentAt }) => Date.now() - sentAt > 1000);
      if (count === candidates.length && areCounted) for (const message of candidates) announced.add(message);
    }
  }

  t.mock.method(Notification.prototype, "show", function (this: Notification) {
    shownCount += 1;
    const [id = ""] = [...registry].find(([, { notification }]) => notification === this) ?? [];
    const index = serverIds.findIndex((serverId) => id.startsWith(`${serverId}:`));
    const workspace = workspaces[index]!;
    if (pages[index]!.some((page) => isSettled(page, SETTLE_MS + STEPS_MS))) {
      problems.push(`${this.title} was shown although a page is settled`);
    }
    const message = [...workspace.messages, ...workspace.items].find((one) => this.body.endsWith(one.id));
    if (message) announce(message);
    else checkSummary(workspace, this.title);
  });

  return {
    problems,
    get shownCount() {
      return shownCount;
    },
    /** Remembers a message that reached a notifier, and that must be shown unless something intervenes. */
    expect(message: SimulatedMessage, index: number): void {
      const workspace = workspaces[index]!;
      if (workspace.isConnected && pages[index]!.length === 0)
        awaited.set(message, { workspace, at: Date.now() });
    },
    /** Called when a page or a reader may have taken care of the workspace's messages. */
    excuse(index: number): void {
      for (const [message, { workspace }] of awaited)
        if (workspace === workspaces[index]) awaited.delete(message);
    },
    checkAwaited(): void {
      for (const [message, { at }] of awaited) {
        if (announced.has(message)) awaited.delete(message);
        else if (Date.now() - at > DECISION_MS) problems.push(`${message.id} was never shown`);
      }
    },
  };
}

/** Follows the rings of the notifiers and of the simulated pages. */
async function startCards({ load }: Started) {
  const { IncomingCallCards } = await load<typeof import("../../calls/incoming/incomingCallCards.ts")>(
    "../calls/incoming/incomingCallCards.ts",
  );
  const owners = await load<typeof import("../../calls/incoming/ringOwners.ts")>(
    "../calls/incoming/ringOwners.ts",
  );
  const { subscribeToNotifierRings } = await load<typeof import("./notifierRings.ts")>(
    "../notifications/notifiers/notifierRings.ts",
  );
  const open = new Set<NativeCardSpec>();
  const cards = new IncomingCallCards({
    showCallCard(spec) {
      open.add(spec);
      return { id: "", close: () => void open.delete(spec), isOpen: true };
    },
    actOnNativeCard() {},
  });
  subscribeToNotifierRings((notifier, ring) => {
    const owner = owners.createNotifierRingOwner(notifier);
    if (ring) cards.setRing(owner, ring);
    else cards.clearForOwner(owner);
  });
  return {
    clear: () => cards.clear(),
    readTitles: () => [...open].map(({ title }) => title),
    /** A loaded page always knows which call rings. */
    reportFromPage(page: Page, call: SimulatedCall | undefined): void {
      const owner = owners.createPageRingOwner(page as unknown as WebContents);
      if (!call || page.loadedAt === undefined) cards.clearForOwner(owner);
      else {
        cards.setRing(owner, {
          meeting_hash: `m${call.number}`,
          call_id: call.callId,
          kind: "call",
          caller_name: call.caller,
          expires_at: call.startedAt + RING_MS,
        });
      }
    },
  };
}

/** Each call has at most one card, which goes at its expiry or once its end is known. */
function findCardProblem(workspaces: readonly SimulatedWorkspace[], titles: string[]): string | undefined {
  if (new Set(titles).size < titles.length) return `two cards for one call: ${titles}`;
  for (const { calls, snapshotAt } of workspaces) {
    for (const { caller, startedAt, endedAt } of calls) {
      if (endedAt === undefined || !titles.includes(caller)) continue;
      const isKnownToHaveEnded = snapshotAt > endedAt && Date.now() - snapshotAt > STEPS_MS;
      // A call that was learnt from a snapshot rings for a minute from then on.
      if (isKnownToHaveEnded || Date.now() - endedAt > RING_MS + STEPS_MS) {
        return `${caller} still has a card, ${Date.now() - startedAt} ms after it began`;
      }
    }
  }
  return undefined;
}

async function simulate(t: TestContext, seed: number) {
  const random = createRandom(seed);
  const started = await startTestNotifiers(t, WORKSPACES);
  const { workspaces, notifiers, advance, TestWorkspacePage, load } = started;
  const pages: Page[][] = workspaces.map(() => []);
  const world = { ...started, pages };
  const { notificationRegistry } = await load<typeof import("../notificationRegistry.ts")>(
    "../notifications/notificationRegistry.ts",
  );
  const notifications = watchNotifications(t, world, notificationRegistry.notificationStates);
  const { clear, readTitles, reportFromPage } = await startCards(started);
  t.after(clear);
  notifiers.start();

  const log: string[] = [];
  const index = () => {
    const at = random.below(WORKSPACES);
    log.push(`(${at})`);
    return at;
  };
  const removePage = (at: number, page: Page) => {
    pages[at] = pages[at]!.filter((other) => other !== page);
    reportFromPage(page, undefined);
    page.destroy();
  };
  const withPage = (run: (page: Page, at: number) => void) => () => {
    const at = index();
    const page = random.pick([...pages[at]!, undefined]);
    if (page) run(page, at);
  };
  const actions: Readonly<Record<string, () => void>> = {
    message() {
      const at = index();
      notifications.expect(workspaces[at]!.receiveMessage(random.pick(["general", "random"])), at);
    },
    item() {
      const at = index();
      notifications.expect(workspaces[at]!.addItem(), at);
    },
    read() {
      const at = index();
      notifications.excuse(at);
      workspaces[at]!.readRoom(random.pick(["general", "random"]));
    },
    "repeat a frame"() {
      const at = index();
      // It may say that a room was read.
      notifications.excuse(at);
      workspaces[at]!.repeatFrame(random.below(4));
    },
    ring: () => workspaces[index()]!.ring(),
    "end a call": () => workspaces[index()]!.endCall(),
    "restart the calls": () => workspaces[index()]!.restartCalls(),
    cut: () => workspaces[index()]!.cut(random.below(2) === 0),
    "cut for longer"() {
      const workspace = workspaces[index()]!;
      workspace.isReachable = !workspace.isReachable;
      if (!workspace.isReachable) workspace.cut(random.below(2) === 0);
    },
    suspend() {
      powerMonitor.emit("suspend");
      for (const workspace of workspaces) workspace.cut(false);
    },
    resume: () => void powerMonitor.emit("resume"),
    "open a page"() {
      const at = index();
      if (pages[at]!.length > 1) return;
      notifications.excuse(at);
      const page = new TestWorkspacePage(at, random.pick(["__home__", "tab"]));
      pages[at]!.push(page);
      page.startLoad();
    },
    "finish a load": withPage((page) => page.isLoadingMainFrame() && page.finishLoad()),
    "fail a load": withPage((page) => page.isLoadingMainFrame() && page.failLoad()),
    reload: withPage((page) => page.startLoad()),
    download: withPage((page) => page.loadedAt && page.startDownload()),
    crash: withPage((page) => page.crash()),
    "discard a page": withPage((page, at) => removePage(at, page)),
  };
  const names = Object.keys(actions);
  // Otherwise there would nearly always be a page, and little for the notifiers to do.
  names.push("message", "message", "item", "ring", "finish a load", "discard a page", "discard a page");
  const check = () => {
    for (const [at, workspace] of workspaces.entries()) {
      for (const page of pages[at]!) reportFromPage(page, workspace.ringing);
    }
    notifications.checkAwaited();
    const problem = notifications.problems[0] ?? findCardProblem(workspaces, readTitles());
    assert.equal(problem, undefined, `seed ${seed}, after ${log.slice(-20).join(", ")}`);
  };
  for (let round = 0; round < ROUNDS; round += 1) {
    const name = random.pick(names);
    log.push(`${name} at ${Date.now() % 1e8}`);
    actions[name]!();
    for (let wait = random.below(random.pick([3, 100])); wait >= 0; wait -= 1) {
      await advance(100);
      check();
    }
  }

  for (const workspace of workspaces) workspace.isReachable = true;
  for (const [at, list] of pages.entries()) for (const page of list) removePage(at, page);
  await advance(12 * 60_000);
  check();
  assert.deepEqual(
    started.readBadges(),
    workspaces.map(({ unreadCount }) => unreadCount || undefined),
    `seed ${seed}`,
  );
  return notifications.shownCount;
}

for (const seed of [1, 2, 3, 4, 5]) {
  test(`notifies once, and never in place of a page, whatever fails (seed ${seed})`, async (t) => {
    const shownCount = await simulate(t, seed);
    assert.ok(shownCount > 10, `only ${shownCount} notifications were shown`);
  });
}
