import assert from "node:assert/strict";
import { before, mock, test } from "node:test";
import { atom } from "jotai/vanilla";
import {
  type DesktopAction,
  MENU_BAR_ABOUT_CLICKED,
  MENU_BAR_RECORD_CLIP_CLICKED,
  SERVERS_LOADED,
  WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED,
  WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED,
} from "./actions.shared.ts";
import * as store from "./store.shared.ts";

const loadServer = (name: string) => ({
  type: SERVERS_LOADED,
  payload: { servers: [{ url: `https://${name}.example.com/` }] },
});
const about = { type: MENU_BAR_ABOUT_CLICKED };

before(store.markStoreReady);

test("actions wait for the store, the latest 256 of them, and follow with the next one in order", async () => {
  const fresh: typeof store = await import(`./store.shared.ts${"?fresh"}`);
  const heard: unknown[] = [];
  fresh.listen(
    () => true,
    ({ payload }) => {
      heard.push(payload);
      if (payload === 100) throw new Error("reported, not thrown");
    },
  );
  for (let payload = 0; payload <= 256; payload += 1) fresh.dispatch({ type: "test", payload });
  fresh.markStoreReady();
  assert.deepEqual(heard, []);
  fresh.dispatch({ type: "test", payload: "next" });
  assert.deepEqual(heard, [...Array.from({ length: 256 }, (_, index) => index + 1), "next"]);
});

test("a value calls its subscribers at once, in their order, all of them, and only when it is another", () => {
  const value = atom<unknown>(0);
  const heard: string[] = [];
  const subscribe = (name: string, react = () => {}) =>
    store.desktopStore.sub(value, () => {
      heard.push(`${name} ${store.desktopStore.get(value)}`);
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
  assert.deepEqual(heard.splice(0), ["first 3", "second 3", "third 3"]);
  store.desktopStore.set(value, 3);
  undo();
  assert.throws(() => store.desktopStore.set(value, 1));
  assert.deepEqual(heard.splice(0), ["first 1", "first 2", "third 2", "third 2"]);
  assert.throws(() => store.desktopStore.set(value, Number.NaN));
  store.desktopStore.set(value, Number.NaN);
  assert.equal(heard.length, 2);
});

test("an action passes who may stop it, then the bus, the reducers, who watches the state and who listens", () => {
  const steps: string[] = [];
  const title = () => store.getState().servers[0]?.url;
  store.setDispatchInterceptor(() => steps.push(`bus ${title()}`));
  const undos = [
    store.subscribeBeforeDispatch(() => steps.push(`before ${title()}`)),
    store.subscribeState(() => steps.push(`state ${title()}`)),
    store.listen(SERVERS_LOADED, () => steps.push(`listener ${title()}`)),
  ];
  store.dispatch(loadServer("a"));
  for (const undo of [...undos, ...undos]) undo();
  store.dispatch(loadServer("b"));
  store.setDispatchInterceptor(() => {});
  const [a, none] = ["https://a.example.com/", undefined];
  assert.deepEqual(steps, [`before ${none}`, `bus ${none}`, `state ${a}`, `listener ${a}`, `bus ${a}`]);
});

test("a dispatch within a dispatch is handled completely before the outer one goes on", () => {
  const heard: string[] = [];
  const note = (who: string) => (action: DesktopAction) =>
    heard.push(`${who}: ${action.type} ${store.getState().servers[0]?.url}`);
  store.dispatch(loadServer("outer"));
  const undos = [
    store.listen(MENU_BAR_ABOUT_CLICKED, () => store.dispatch(loadServer("inner"))),
    store.listen(() => true, note("later")),
  ];
  store.dispatch(about);
  for (const undo of undos) undo();
  assert.deepEqual(heard, [
    `later: ${SERVERS_LOADED} https://inner.example.com/`,
    `later: ${MENU_BAR_ABOUT_CLICKED} https://inner.example.com/`,
  ]);
  assert.equal(store.getLastAction(), undefined);
});

test("whoever runs before the dispatch can stop the action", () => {
  const state = store.getState();
  const undo = store.subscribeBeforeDispatch(() => {
    throw new Error("not written");
  });
  assert.throws(() => store.dispatch(loadServer("stopped")), /not written/);
  undo();
  assert.equal(store.getState(), state);
});

test("a failing watcher keeps the listeners from hearing, but neither the state nor other watchers", () => {
  const heard: string[] = [];
  const undos = [
    store.watch(
      ({ servers }) => servers,
      (_servers, previous) => {
        if (previous) throw new Error("watcher");
      },
    ),
    store.subscribeState(() => heard.push("other watcher")),
    store.listen(SERVERS_LOADED, () => heard.push("listener")),
  ];
  assert.throws(
    () => store.dispatch(loadServer("kept")),
    (error) => error instanceof AggregateError && error.errors[0].message === "watcher",
  );
  for (const undo of undos) undo();
  assert.deepEqual(heard, ["other watcher"]);
  assert.equal(store.getState().servers[0]?.url, "https://kept.example.com/");
});

test("watchers hear of other values only, listeners of every action", () => {
  store.dispatch(loadServer("one"));
  const state = store.getState();
  const seen: unknown[] = [];
  let heard = 0;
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
      heard += 1;
    }),
  ];
  store.dispatch(about);
  assert.equal(store.getState(), state);
  store.dispatch(loadServer("two"));
  for (const undo of undos) undo();
  assert.deepEqual(seen, [
    ["https://one.example.com/", undefined],
    "length",
    ["https://two.example.com/", "https://one.example.com/"],
  ]);
  assert.equal(heard, 1);

  const failing = () =>
    store.watch(
      ({ servers }) => servers,
      () => assert.fail("at once"),
    );
  assert.throws(failing, /at once/);
  store.dispatch(loadServer("three"));
});

test("a question is settled by its own answer, also one given while it is still being asked", async () => {
  const ask = () =>
    store.request<unknown>(
      {
        type: WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED,
        payload: { kind: "screen", includeSystemAudio: false },
      },
      WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED,
    );
  const answerWith = (answer: (id: string) => DesktopAction[]) => {
    const undo = store.listen(WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED, ({ meta }) => {
      undo();
      for (const action of answer(meta!.id)) store.dispatch(action);
    });
  };
  const type = WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED;

  answerWith((id) => [
    { type: MENU_BAR_RECORD_CLIP_CLICKED, payload: "other type", meta: { response: true, id } },
    { type, payload: "other question", meta: { response: true, id: "x" } },
    { type, payload: "no response", meta: { id } },
    { type, payload: "answer", meta: { response: true, id } },
    { type, payload: "too late", meta: { response: true, id } },
  ]);
  assert.equal(await ask(), "answer");

  answerWith((id) => [{ type, payload: new Error("no"), error: true, meta: { response: true, id } }]);
  await assert.rejects(ask(), /^Error: no$/);

  mock.timers.enable({ apis: ["setTimeout"] });
  const unanswered = ask();
  mock.timers.tick(300_000);
  mock.timers.reset();
  await assert.rejects(unanswered, /Timed out waiting for workspace-view\/screen-sharing-source-responded/);
});
