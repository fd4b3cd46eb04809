/*
 * Drives `IncomingCallCards` with fake owners and a fake card layer, on a mocked clock. `start`
 * keeps one map of open cards: rings go in through `setRing`, the user's outcome through
 * `actOnLast` or a pressed shortcut, and the tests then check the open titles, the recorded
 * answers and the silenced callers. Owners are told apart by id, so two objects with the same id
 * count as one owner. The observed rings and the fake shortcuts outlive a test, so changes to them
 * have to be undone.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { becomeReady } from "../../../runtime/shell/application/readiness.ts";
import { controls } from "../../../runtime/shell/controls.ts";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import type { NativeCardOutcome, NativeCardSpec } from "../../notifications/cards/nativeCards.ts";
import { IncomingCallCards } from "./incomingCallCards.ts";
import type { RingOwner } from "./ringOwners.ts";

becomeReady();
await setUpTranslator();

const RINGS_FOR_MS = 45_000;

/**
 * Call this only after `start`, because the expiry is taken from the mocked clock: at 1,000,000
 * the ring ends at 1,045,000. A higher `call` is also a newer call, through `call_order`.
 */
const createRing = (call: number, changes: Partial<IncomingCallState> = {}): IncomingCallState => ({
  meeting_hash: `meeting-${call}`,
  call_id: `00000000-0000-4000-8000-00000000000${call}`,
  call_epoch: "epoch",
  call_order: call,
  kind: "call",
  caller_name: `Caller ${call}`,
  expires_at: Date.now() + RINGS_FOR_MS,
  ...changes,
});

function start(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1_000_000 });
  const open = new Map<string, NativeCardSpec>();
  const shown: NativeCardSpec[] = [];
  const answers: string[] = [];
  const silenced: string[] = [];
  let failure: Error | undefined;

  // Takes the card away before it reports the outcome, so `isOpen` is already false when the
  // outcome is handled. Does nothing if the card is no longer open.
  function act(id: string, outcome: NativeCardOutcome): void {
    const spec = open.get(id);
    open.delete(id);
    spec?.onAction(outcome);
  }

  const cards = new IncomingCallCards({
    actOnNativeCard: act,
    showCallCard(spec) {
      if (failure) throw failure;
      const id = `card-${shown.push(spec)}`;
      open.set(id, spec);
      return {
        id,
        close: () => void open.delete(id),
        get isOpen() {
          return open.has(id);
        },
      };
    },
  });
  // Also empties the shared `observedRings`. Otherwise call 4 of one test would make call 1 of the
  // next too old for the same workspace.
  t.after(() => cards.clear());

  return {
    cards,
    shown,
    answers,
    silenced,
    /** Titles of the open cards. */
    readOpen: () => [...open.values()].map(({ title }) => title),
    actOnLast: (outcome: NativeCardOutcome) => act([...open.keys()].at(-1)!, outcome),
    setFailure: (error?: Error) => (failure = error),
    tick: (ms: number) => t.mock.timers.tick(ms),
    createOwner: (id: number | string, changes: Partial<RingOwner> = {}): RingOwner => ({
      id,
      serverReference: "workspace",
      isCallVisibleInPage: () => false,
      isCurrent: () => true,
      accept: ({ caller_name }) => Boolean(answers.push(`accepted ${caller_name}`)),
      decline: ({ caller_name }) => answers.push(`declined ${caller_name}`),
      silence: ({ caller_name }) => silenced.push(caller_name),
      bringForward() {},
      ...changes,
    }),
  };
}

test("describes the call, and answers the newest one by shortcut", (t) => {
  const { cards, createOwner, shown, answers, readOpen } = start(t);
  cards.setRing(createOwner(1), createRing(1, { call_kind: "video", caller_name: " ana  de souza " }));
  const { title, subtitle, initials, shortcutHint, primaryLabel, secondaryLabel, expiresAt } = shown[0]!;
  assert.deepEqual(
    [title, subtitle, initials, shortcutHint, primaryLabel, secondaryLabel, expiresAt],
    [
      ...["ana  de souza", "Incoming video call", "AD", "Ctrl+Shift+A Accept · Ctrl+Shift+D Decline"],
      ...["Accept", "Decline", Date.now() + RINGS_FOR_MS],
    ],
  );
  const invitation = createRing(2, { kind: "invite", caller_name: "" });
  cards.setRing(createOwner(2, { serverReference: "other" }), invitation);
  assert.deepEqual(
    [shown[1]!.title, shown[1]!.subtitle, shown[1]!.initials, shown[1]!.primaryLabel],
    ["Unknown caller", "Live meeting invite", undefined, "Join"],
  );
  // The shortcuts go to the newest open card: the first press declines the invitation, whose
  // caller name is empty, and the second then reaches the older call.
  assert.ok(controls.shortcuts.press("CommandOrControl+Shift+D"));
  assert.ok(controls.shortcuts.press("CommandOrControl+Shift+A"));
  assert.deepEqual(answers, ["declined ", "accepted  ana  de souza "]);
  assert.deepEqual([readOpen(), controls.shortcuts.list()], [[], []]);
});

test("does without the hint, but keeps one shortcut, if another application has the other", (t) => {
  const { cards, createOwner, shown, answers } = start(t);
  controls.shortcuts.setTaken("CommandOrControl+Shift+D", true);
  t.after(() => controls.shortcuts.setTaken("CommandOrControl+Shift+D", false));
  cards.setRing(createOwner(1), createRing(1));
  assert.equal(shown[0]!.shortcutHint, undefined);
  controls.shortcuts.press("CommandOrControl+Shift+A");
  assert.deepEqual(answers, ["accepted Caller 1"]);
});

test("shows a card only while the user does not see the call in its page", (t) => {
  const { cards, createOwner, readOpen } = start(t);
  let isInView = true;
  cards.setRing(createOwner(1, { isCallVisibleInPage: () => isInView }), createRing(1));
  assert.deepEqual(readOpen(), []);
  isInView = false;
  cards.syncCards();
  assert.deepEqual(readOpen(), ["Caller 1"]);
  isInView = true;
  cards.syncCards();
  assert.deepEqual([readOpen(), controls.shortcuts.list()], [[], []]);
});

test("redraws a changed ring, and replaces it only by a newer call", (t) => {
  const { cards, createOwner, shown, readOpen, tick } = start(t);
  const [page, notifier] = [createOwner(1), createOwner("workspace")];
  const ring = createRing(2);
  assert.ok(cards.setRing(page, ring));
  assert.ok(cards.setRing(page, { ...ring }));
  assert.equal(shown.length, 1);
  assert.ok(cards.setRing(page, { ...ring, caller_name: "Renamed" }));
  assert.deepEqual([readOpen(), shown.length], [["Renamed"], 2]);

  // Three refusals leave the card as it is: an older call, the same call under another order, and
  // a newer call that has already expired.
  assert.equal(cards.setRing(notifier, createRing(1)), false);
  assert.equal(cards.setRing(page, { ...ring, call_order: 3 }), false);
  assert.equal(cards.setRing(page, createRing(3, { expires_at: Date.now() })), false);
  assert.deepEqual(readOpen(), ["Renamed"]);
  assert.ok(cards.setRing(page, createRing(4)));
  assert.deepEqual(readOpen(), ["Caller 4"]);
  tick(RINGS_FOR_MS);
  assert.deepEqual([readOpen(), cards.getRing(page.id)], [[], undefined]);
});

test("shows one card for a call that a page and the notifier of its workspace report", (t) => {
  const { cards, createOwner, readOpen, actOnLast } = start(t);
  const [page, notifier] = [createOwner(1), createOwner("workspace")];
  cards.setRing(notifier, createRing(1));
  cards.setRing(page, createRing(1));
  assert.deepEqual(readOpen(), ["Caller 1"]);
  cards.clearForOwner(notifier);
  assert.deepEqual(readOpen(), ["Caller 1"]);
  cards.setRing(notifier, createRing(1));
  // The page's report is the first one now, and goes when the page accepts. The notifier's report
  // keeps the call alive, but dismissed, so the sync shows nothing.
  actOnLast("primary");
  cards.syncCards();
  assert.deepEqual(readOpen(), []);
});

test("keeps the card, and its place, while a page and the notifier take over from each other", (t) => {
  const { cards, createOwner, readOpen, shown, answers } = start(t);
  const [page, notifier] = [createOwner(1), createOwner("workspace")];
  // The two expiries differ by 5 ms. That must not redraw the card, as expiry is compared only
  // within one owner's reports.
  const [pageRing, notifierRing] = [createRing(1), createRing(1, { expires_at: Date.now() + 44_995 })];
  cards.setRing(notifier, notifierRing);
  cards.setRing(createOwner(2, { serverReference: "other" }), createRing(2));
  for (let round = 0; round < 2; round += 1) {
    // The new owner reports before the old one leaves. The call then has a report throughout and
    // keeps its place in the order; without one it would end, and come back as the newest.
    cards.setRing(page, pageRing);
    cards.clearForOwner(notifier);
    cards.setRing(page, pageRing);
    cards.setRing(notifier, notifierRing);
    cards.forgetOwner(page);
  }
  assert.deepEqual([readOpen(), shown.length], [["Caller 1", "Caller 2"], 2]);
  controls.shortcuts.press("CommandOrControl+Shift+D");
  assert.deepEqual(answers, ["declined Caller 2"]);

  cards.setRing(page, { ...pageRing, caller_name: "Ana" });
  assert.deepEqual(readOpen(), ["Caller 1"]);
  cards.clearForOwner(notifier);
  assert.deepEqual(readOpen(), ["Ana"]);
  cards.clearForOwner(page);
  assert.deepEqual([readOpen(), controls.shortcuts.list()], [[], []]);
});

test("replaces an expired card only if another owner lets the call ring for clearly longer", (t) => {
  // The first card runs out after 45 s. A page's ring that ends 5 ms later counts as expired with
  // it, while one that ends 15 s later gets a new card.
  for (const [longerMs, open] of [
    [5, []],
    [15_000, ["Caller 1"]],
  ] as const) {
    const { cards, createOwner, readOpen, actOnLast, tick } = start(t);
    const expires_at = Date.now() + RINGS_FOR_MS + longerMs;
    cards.setRing(createOwner("workspace"), createRing(1));
    cards.setRing(createOwner(1), createRing(1, { expires_at }));
    tick(RINGS_FOR_MS);
    // At the expiry, "dismiss" counts as the card running out and not as the user's choice, so the
    // call is not marked as dismissed for the page.
    actOnLast("dismiss");
    assert.deepEqual(readOpen(), open);
    tick(longerMs);
    assert.deepEqual(readOpen(), []);
    // `start` enables the mocked timers again in the next round, which throws while they are still
    // enabled.
    t.mock.timers.reset();
  }
});

test("a failed accept brings back the card of a call that a page reports too", (t) => {
  for (const isReportedFirst of [true, false]) {
    const { cards, createOwner, readOpen, actOnLast } = start(t);
    let fail = () => {};
    const notifier = createOwner("workspace", {
      accept(_ring, onFailure) {
        // False keeps the report, and `onFailure` may come later. Until then the call counts as
        // dismissed, so the page's report brings up no card.
        fail = onFailure;
        return false;
      },
    });
    cards.setRing(notifier, createRing(1));
    if (isReportedFirst) cards.setRing(createOwner(1), createRing(1));
    actOnLast("primary");
    cards.setRing(createOwner(1), createRing(1));
    assert.deepEqual(readOpen(), []);
    fail();
    cards.setRing(notifier, createRing(1));
    assert.deepEqual(readOpen(), ["Caller 1"]);
    t.mock.timers.reset();
  }
});

test("silences the notifier of a call whose card was the page's", (t) => {
  for (const outcome of ["primary", "secondary", "dismiss"] as const) {
    const { cards, createOwner, readOpen, actOnLast, silenced } = start(t);
    const notifier = createOwner("workspace", { silence: () => silenced.push("the notifier's") });
    // The first report gets the card and the answer, so the notifier hears of the outcome only
    // through `silence`, which both owners get before the answer.
    cards.setRing(createOwner(1), createRing(1));
    cards.setRing(notifier, createRing(1));
    actOnLast(outcome);
    assert.deepEqual([readOpen(), silenced], [[], ["Caller 1", "the notifier's"]], outcome);
    t.mock.timers.reset();
  }
});

test("leaves a dismissed ring without a card, until the page has another document", (t) => {
  const { cards, createOwner, readOpen, actOnLast, silenced } = start(t);
  const page = createOwner(1);
  cards.setRing(page, createRing(1));
  actOnLast("dismiss");
  cards.syncCards();
  // Ending the ring does not forget the dismissal, so the same call from the same page starts out
  // without a card.
  cards.clearForOwner(page);
  cards.setRing(page, createRing(1));
  silenced.length = 0;
  cards.setRing(createOwner("workspace"), createRing(1));
  assert.deepEqual([readOpen(), silenced], [[], ["Caller 1"]]);
  // With this report left, the dismissed call would live on, and the page's next report would only
  // join it.
  cards.clearForOwner(createOwner("workspace"));
  cards.forgetOwner(page);
  cards.setRing(page, createRing(1));
  assert.deepEqual(readOpen(), ["Caller 1"]);
  cards.setRing(page, createRing(2));
  assert.deepEqual(readOpen(), ["Caller 2"]);
});

test("a reloading page does not bring back a call that was dismissed on the notifier's card", (t) => {
  const { cards, createOwner, readOpen, actOnLast } = start(t);
  const [page, notifier] = [createOwner(1), createOwner("workspace")];
  cards.setRing(notifier, createRing(1));
  actOnLast("dismiss");
  cards.setRing(page, createRing(1));
  // The dismissal is stored under the notifier's id, because only the notifier had reported the
  // call by then. Neither the end of its ring nor forgetting the page removes that entry.
  cards.clearForOwner(notifier);
  cards.forgetOwner(page);
  cards.setRing(page, createRing(1));
  assert.deepEqual(readOpen(), []);
});

test("a call that was declined gets no new card from a late report, but the next call does", (t) => {
  const { cards, createOwner, readOpen, actOnLast, answers, silenced } = start(t);
  const page = createOwner(1);
  cards.setRing(createOwner("workspace"), createRing(1));
  actOnLast("secondary");
  silenced.length = 0;
  cards.setRing(page, createRing(1));
  assert.deepEqual([readOpen(), answers, silenced], [[], ["declined Caller 1"], ["Caller 1"]]);
  cards.clearForOwner(page);
  // A decline is remembered only if the ring has an id. Without one, the same ring cannot be told
  // from the next call, so both unidentified rings get a card.
  const unidentified = createRing(2, { call_id: undefined });
  for (const ring of [createRing(2), unidentified, unidentified]) {
    cards.setRing(page, ring);
    assert.deepEqual(readOpen(), ["Caller 2"]);
    actOnLast("secondary");
  }
});

test("dismisses a call that its page cannot accept any more", (t) => {
  const { cards, createOwner, readOpen, actOnLast, silenced } = start(t);
  cards.setRing(createOwner(1, { accept: () => false }), createRing(1));
  actOnLast("primary");
  cards.syncCards();
  assert.deepEqual([readOpen(), silenced], [[], ["Caller 1"]]);
});

test("drops the answer to a call that a newer one has replaced", (t) => {
  const { cards, createOwner, readOpen, actOnLast, answers } = start(t);
  // `isCurrent` is asked before the answer is passed on, so the report is dropped and `accept` is
  // not called.
  cards.setRing(createOwner("workspace", { isCurrent: () => false }), createRing(1));
  actOnLast("primary");
  assert.deepEqual([readOpen(), answers], [[], []]);
});

test("tries an unavailable card again after 1, 2 and 4 seconds, then silences the call", (t) => {
  const { cards, createOwner, readOpen, actOnLast, silenced, tick } = start(t);
  cards.setRing(createOwner("workspace"), createRing(1));
  // The wait starts at 1000 ms and doubles with each further failure, which a card shown in
  // between does not reset. The sync during the wait must not show the card early.
  for (const delay of [1000, 2000, 4000]) {
    actOnLast("unavailable");
    cards.syncCards();
    tick(delay - 1);
    assert.deepEqual(readOpen(), []);
    tick(1);
    assert.deepEqual(readOpen(), ["Caller 1"]);
  }
  assert.deepEqual(silenced, []);
  // The fourth failure exceeds the limit of three retries. After the tick only 17 of the 45
  // seconds have passed, so the card stays away because of the dismissal, not the expiry.
  actOnLast("unavailable");
  tick(10_000);
  cards.syncCards();
  assert.deepEqual([readOpen(), silenced], [[], ["Caller 1"]]);
});

test("releases the shortcuts if the card's window cannot be created, and tries again later", (t) => {
  const { cards, createOwner, readOpen, setFailure } = start(t);
  setFailure(new Error("no window"));
  // The error is caught during the sync, so the ring is still accepted. No retry timer starts
  // here; the next sync makes the new attempt.
  assert.ok(cards.setRing(createOwner(1), createRing(1)));
  assert.deepEqual(controls.shortcuts.list(), []);
  setFailure();
  cards.syncCards();
  assert.deepEqual(readOpen(), ["Caller 1"]);
});
