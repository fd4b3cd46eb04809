import assert from "node:assert/strict";
import { afterEach, beforeEach, mock, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { app, dialog } from "electron";
import { freshModules } from "../../testing/freshModules.ts";
import { useNewProfile } from "../../testing/testLaunch.ts";

type Handler = (reason: unknown) => void;

const exit = mock.method(app, "exit", () => {});
const isReady = mock.method(app, "isReady", () => true);
const box = { answer: Promise.withResolvers<void>(), shown: mock.fn() };
dialog.showMessageBox = ((options: unknown) => {
  box.shown(options);
  return box.answer.promise;
}) as unknown as typeof dialog.showMessageBox;

let handlers: Record<string, Handler>;
let terminal: typeof import("../../lifecycle/terminalAction.ts");

// A fatal exit happens once in the life of a process; each test gets a process's worth of modules.
beforeEach(async (t) => {
  useNewProfile(t as import("node:test").TestContext);
  mock.timers.enable({ apis: ["setTimeout"] });
  const load = freshModules(import.meta.url);
  handlers = {};
  terminal = await load("../../lifecycle/terminalAction.ts");
  const handling = await load<typeof import("./errorHandling.ts")>("./errorHandling.ts");
  const on = mock.method(process, "on", (event: string, handler: Handler) => {
    handlers[event] = handler;
    return process;
  });
  handling.setupEarlyMainErrorHandling();
  on.mock.restore();
  box.answer = Promise.withResolvers();
});

afterEach(() => {
  mock.timers.reset();
  exit.mock.resetCalls();
  box.shown.mock.resetCalls();
});

async function pass(milliseconds: number): Promise<void> {
  await settle();
  mock.timers.tick(milliseconds);
  await settle();
}

test("an uncaught exception shows the box at once and ends the process when it is answered", async () => {
  handlers.uncaughtException?.(new Error("Broken"));
  assert.equal(terminal.isTerminalActionOwnedBy("quit"), true);
  const [options] = box.shown.mock.calls[0]!.arguments as [Electron.MessageBoxOptions];
  assert.equal(options.title, "Zorbel Needs to Close", "although no translator was set up");
  assert.deepEqual(options.buttons, ["Close"]);
  await pass(4999);
  assert.equal(exit.mock.callCount(), 0);
  box.answer.resolve();
  await pass(0);
  assert.deepEqual(exit.mock.calls[0]?.arguments, [1]);
});

test("an error that comes before there are boxes is told as soon as there are", async () => {
  const ready = Promise.withResolvers<void>();
  isReady.mock.mockImplementationOnce(() => false);
  mock.method(app, "whenReady", () => ready.promise, { times: 1 });
  handlers.uncaughtException?.(new Error("Broken"));
  assert.equal(box.shown.mock.callCount(), 0);
  ready.resolve();
  await pass(0);
  assert.equal(box.shown.mock.callCount(), 1);
});

test("whatever hangs, the process ends: saving has 50 seconds, the box 5 more", async () => {
  terminal.registerQuitPreparation(() => new Promise(() => {}));
  handlers.uncaughtException?.(new Error("Broken"));
  handlers.uncaughtException?.(new Error("Broken while ending"));
  await pass(50_000);
  assert.equal(exit.mock.callCount(), 0);
  await pass(4999);
  assert.equal(exit.mock.callCount(), 0);
  await pass(1);
  assert.equal(exit.mock.callCount(), 1);
  assert.equal(box.shown.mock.callCount(), 1);
});

test("neither a failing preparation nor a failing box keeps the process alive", async () => {
  terminal.registerQuitPreparation(() => Promise.reject(new Error("The disk is full")));
  box.answer.reject(new Error("No display"));
  handlers.uncaughtException?.("thrown text");
  await pass(0);
  assert.equal(exit.mock.callCount(), 1);
});

test("of the unhandled rejections, only those of a broken process end it", async () => {
  handlers.unhandledRejection?.(new Error("The network is gone"));
  handlers.unhandledRejection?.(undefined);
  assert.equal(box.shown.mock.callCount(), 0);
  assert.equal(terminal.isTerminalActionActive(), false);
  handlers.unhandledRejection?.(new Error("Cannot access native module 'sqlite'"));
  assert.equal(box.shown.mock.callCount(), 1);
});
