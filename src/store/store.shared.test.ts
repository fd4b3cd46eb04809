/*
 * Checks the order, error handling and queueing of the store's dispatch cycle. Apart from the
 * queue test, the tests share one module instance, so its state carries over from test to test.
 * They therefore load servers under different names and undo their subscriptions before the next
 * test. The test of the calling order expects an empty server list at its start, so it has to come
 * before the others that load servers.
 */
import assert from "node:assert/strict";
import { before, test } from "node:test";
import { atom } from "jotai/vanilla";
import { type DesktopAction, MENU_BAR_ABOUT_CLICKED, SERVERS_LOADED } from "./actions.shared.ts";
import * as store from "./store.shared.ts";

/**
 * The loaded list replaces the previous one, so `servers[0]` is the server named here. Loading the
 * same name twice in a row would leave the state identical and call no watchers.
 */
const loadServer = (name: string) => ({
  type: SERVERS_LOADED,
  payload: { servers: [{ url: `https://${name}.example.com/` }] },
});
const about = { type: MENU_BAR_ABOUT_CLICKED };

// Without this, `dispatch` would only queue, and the synchronous assertions would see no calls.
before(store.markStoreReady);

test("queues the latest 256 actions until the store is ready, and runs them before the next dispatch", async () => {
  // The query string gives the module another URL, so the loader evaluates a second instance with
  // its own empty queue that is not ready yet.
  const fresh: typeof store = await import(`./store.shared.ts${"?fresh"}`);
  const calls: unknown[] = [];
  fresh.listen(
    () => true,
    ({ payload }) => {
      calls.push(payload);
      // Thrown in the middle of the queue, after the payload is recorded, to show that actions 101
      // and up still run.
      if (payload === 100) throw new Error("reported, not thrown");
    },
  );
  // These are 257 actions for 256 places, so the arrival of 256 pushes out 0.
  for (let payload = 0; payload <= 256; payload += 1) fresh.dispatch({ type: "test", payload });
  fresh.markStoreReady();
  // Becoming ready does not flush the queue; the next dispatch does.
  assert.deepEqual(calls, []);
  fresh.dispatch({ type: "test", payload: "next" });
  assert.deepEqual(calls, [...Array.from({ length: 256 }, (_, index) => index + 1), "next"]);
});

test("calls atom subscribers synchronously and in order on a change, even if one throws", () => {
  const value = atom<unknown>(0);
  const calls: string[] = [];
  const subscribe = (name: string, react = () => {}) =>
    store.desktopStore.sub(value, () => {
      // Records the value at the time of the call, which a nested `set` may have changed since the
      // notification began.
      calls.push(`${name} ${store.desktopStore.get(value)}`);
      react();
    });
  subscribe("first", () => {
    if (store.desktopStore.get(value) === 1) store.desktopStore.set(value, 2);
  });
  const undo = subscribe("second", () => assert.fail("second"));
  subscribe("third", () => assert.fail("third"));
  assert.throws(
    () => store.desktopStore.set(value, 3),
    ({ errors }) => errors.map(({ message }: Error) => message).join() === "second,third",
  );
  assert.deepEqual(calls.splice(0), ["first 3", "second 3", "third 3"]);
  // Setting an equal value calls no subscribers, so nothing is thrown here.
  store.desktopStore.set(value, 3);
  undo();
  assert.throws(() => store.desktopStore.set(value, 1));
  // "first" sees 1 and sets 2, which runs a complete nested round: "first 2", "third 2". The outer
  // round then goes on to "third", which also reads 2.
  assert.deepEqual(calls.splice(0), ["first 1", "first 2", "third 2", "third 2"]);
  assert.throws(() => store.desktopStore.set(value, Number.NaN));
  // NaN equals itself under `Object.is`, so only the first of the two calls notifies "first" and
  // "third". A comparison with `===` would notify them again.
  store.desktopStore.set(value, Number.NaN);
  assert.equal(calls.length, 2);
});

test("runs before-dispatch subscribers, the interceptor, reducers, watchers and listeners in order", () => {
  const steps: string[] = [];
  // Read anew at each step, so the log shows whether the reducers have already run.
  const title = () => store.getState().servers[0]?.url;
  store.setDispatchInterceptor(() => steps.push(`bus ${title()}`));
  const undos = [
    store.subscribeBeforeDispatch(() => steps.push(`before ${title()}`)),
    store.subscribeState(() => steps.push(`state ${title()}`)),
    store.listen(SERVERS_LOADED, () => steps.push(`listener ${title()}`)),
  ];
  store.dispatch(loadServer("a"));
  // Undoing twice shows that a second call does no harm.
  for (const undo of [...undos, ...undos]) undo();
  store.dispatch(loadServer("b"));
  // The interceptor has no undo function, so an empty one replaces it for the later tests.
  store.setDispatchInterceptor(() => {});
  const [a, none] = ["https://a.example.com/", undefined];
  // The last entry comes from the second dispatch: only the interceptor is left, and it still sees
  // "a" because "b" has not been reduced yet.
  assert.deepEqual(steps, [`before ${none}`, `bus ${none}`, `state ${a}`, `listener ${a}`, `bus ${a}`]);
});

test("completes a nested dispatch before the outer one continues", () => {
  const calls: string[] = [];
  const note = (who: string) => (action: DesktopAction) =>
    calls.push(`${who}: ${action.type} ${store.getState().servers[0]?.url}`);
  store.dispatch(loadServer("outer"));
  const undos = [
    store.listen(MENU_BAR_ABOUT_CLICKED, () => store.dispatch(loadServer("inner"))),
    store.listen(() => true, note("later")),
  ];
  store.dispatch(about);
  for (const undo of undos) undo();
  // The nested action reaches "later" first. `internalDispatch` then restores the outer action, so
  // "later" still receives the right type, but with the inner state.
  assert.deepEqual(calls, [
    `later: ${SERVERS_LOADED} https://inner.example.com/`,
    `later: ${MENU_BAR_ABOUT_CLICKED} https://inner.example.com/`,
  ]);
});

test("cancels the action when a before-dispatch subscriber throws", () => {
  const state = store.getState();
  const undo = store.subscribeBeforeDispatch(() => {
    throw new Error("not written");
  });
  assert.throws(() => store.dispatch(loadServer("stopped")), /not written/);
  // Left in place, this subscriber would cancel the dispatches of the later tests too.
  undo();
  assert.equal(store.getState(), state);
});

test("a throwing watcher skips the action listeners, but not the state update or other watchers", () => {
  const calls: string[] = [];
  const undos = [
    store.watch(
      ({ servers }) => servers,
      (_servers, previous) => {
        // `watch` calls the watcher at once without a previous value. The condition lets that call
        // pass, so the error comes only from the dispatch.
        if (previous) throw new Error("watcher");
      },
    ),
    store.subscribeState(() => calls.push("other watcher")),
    store.listen(SERVERS_LOADED, () => calls.push("listener")),
  ];
  assert.throws(
    () => store.dispatch(loadServer("kept")),
    (error) => error instanceof AggregateError && error.errors[0].message === "watcher",
  );
  for (const undo of undos) undo();
  assert.deepEqual(calls, ["other watcher"]);
  // The atom is written before its subscribers run, so their errors do not roll it back.
  assert.equal(store.getState().servers[0]?.url, "https://kept.example.com/");
});

test("calls watchers only when the selected value changes, and listeners for every matching action", () => {
  store.dispatch(loadServer("one"));
  const state = store.getState();
  const seen: unknown[] = [];
  let listenerCalls = 0;
  const undos = [
    store.watch(
      ({ servers }) => servers[0]?.url,
      (url, previous) => seen.push([url, previous]),
    ),
    store.watch(
      ({ servers }) => servers.length,
      () => seen.push("length"),
    ),
    store.listen(MENU_BAR_ABOUT_CLICKED, () => {
      listenerCalls += 1;
    }),
  ];
  store.dispatch(about);
  assert.equal(store.getState(), state);
  store.dispatch(loadServer("two"));
  for (const undo of undos) undo();
  // The first two entries are the immediate calls. Loading "two" changes the URL but leaves the
  // length at 1, so "length" is not added again.
  assert.deepEqual(seen, [
    ["https://one.example.com/", undefined],
    "length",
    ["https://two.example.com/", "https://one.example.com/"],
  ]);
  assert.equal(listenerCalls, 1);

  const failing = () =>
    store.watch(
      ({ servers }) => servers,
      () => assert.fail("at once"),
    );
  assert.throws(failing, /at once/);
  // This would throw "at once" if the failed `watch` had left its subscription behind.
  store.dispatch(loadServer("three"));
});
