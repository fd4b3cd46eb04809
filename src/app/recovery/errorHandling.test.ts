/*
 * Runs the fatal error handlers without a real crash: it captures the listeners that setup passes
 * to `process.on`, calls them directly and watches mocked versions of `app.exit` and the error
 * dialog. Each test controls when the dialog is answered and how far the fake clock moves, so it
 * can tell an exit caused by dismissal from one caused by a timeout.
 */
import assert from "node:assert/strict";
import { afterEach, beforeEach, mock, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { app, dialog } from "electron";
import { freshModules } from "../../testing/freshModules.ts";
import { useNewProfile } from "../../testing/testLaunch.ts";

type Handler = (reason: unknown) => void;

const exit = mock.method(app, "exit", () => {});
const isReady = mock.method(app, "isReady", () => true);
const errorDialog = { answer: Promise.withResolvers<void>(), shown: mock.fn() };
// Reads `errorDialog.answer` at call time, so the promise that `beforeEach` renews is the one a
// test settles.
dialog.showMessageBox = ((options: unknown) => {
  errorDialog.shown(options);
  return errorDialog.answer.promise;
}) as unknown as typeof dialog.showMessageBox;

let handlers: Record<string, Handler>;
let terminal: typeof import("../../lifecycle/terminalAction.ts");

// A fatal exit happens once per process, so each test loads fresh module instances.
beforeEach(async (t) => {
  useNewProfile(t as import("node:test").TestContext);
  // Only `setTimeout` is faked, so the `setImmediate` behind `settle` still runs.
  mock.timers.enable({ apis: ["setTimeout"] });
  const load = freshModules(import.meta.url);
  handlers = {};
  terminal = await load("../../lifecycle/terminalAction.ts");
  const handling = await load<typeof import("./errorHandling.ts")>("./errorHandling.ts");
  // Keeps the handlers off the real process, where they would also catch the test runner's own
  // errors.
  const on = mock.method(process, "on", (event: string, handler: Handler) => {
    handlers[event] = handler;
    return process;
  });
  handling.setupEarlyMainErrorHandling();
  on.mock.restore();
  errorDialog.answer = Promise.withResolvers();
});

afterEach(() => {
  mock.timers.reset();
  exit.mock.resetCalls();
  errorDialog.shown.mock.resetCalls();
});

async function advanceTime(milliseconds: number): Promise<void> {
  // Lets pending promise callbacks start their timers before the clock moves. Timers created after
  // a tick would count from the later time.
  await settle();
  mock.timers.tick(milliseconds);
  await settle();
}

test("an uncaught exception shows the dialog immediately and exits when it is dismissed", async () => {
  handlers.uncaughtException?.(new Error("Broken"));
  assert.equal(terminal.isTerminalActionOwnedBy("quit"), true);
  const [options] = errorDialog.shown.mock.calls[0]!.arguments as [Electron.MessageBoxOptions];
  assert.equal(options.title, "Zorbel Needs to Close", "the fallback title is used without a translator");
  assert.deepEqual(options.buttons, ["Close"]);
  // One millisecond short of the dialog's 5000 ms grace period, so the exit below comes from the
  // dismissal.
  await advanceTime(4999);
  assert.equal(exit.mock.callCount(), 0);
  errorDialog.answer.resolve();
  await advanceTime(0);
  assert.deepEqual(exit.mock.calls[0]?.arguments, [1]);
});

test("defers the dialog until Electron is ready", async () => {
  const ready = Promise.withResolvers<void>();
  isReady.mock.mockImplementationOnce(() => false);
  mock.method(app, "whenReady", () => ready.promise, { times: 1 });
  handlers.uncaughtException?.(new Error("Broken"));
  assert.equal(errorDialog.shown.mock.callCount(), 0);
  ready.resolve();
  await advanceTime(0);
  assert.equal(errorDialog.shown.mock.callCount(), 1);
});

test("exits after 50 s of hung quit preparation plus 5 s for the dialog", async () => {
  terminal.registerQuitPreparation(() => new Promise(() => {}));
  handlers.uncaughtException?.(new Error("Broken"));
  // Must neither open a second dialog nor restart the timeouts.
  handlers.uncaughtException?.(new Error("Broken while ending"));
  // Uses up the drain budget. The 5000 ms grace period starts only now, so the exit is due at
  // 55,000 ms.
  await advanceTime(50_000);
  assert.equal(exit.mock.callCount(), 0);
  await advanceTime(4999);
  assert.equal(exit.mock.callCount(), 0);
  await advanceTime(1);
  assert.equal(exit.mock.callCount(), 1);
  assert.equal(errorDialog.shown.mock.callCount(), 1);
});

test("exits even if both the quit preparation and the dialog fail", async () => {
  terminal.registerQuitPreparation(() => Promise.reject(new Error("The disk is full")));
  errorDialog.answer.reject(new Error("No display"));
  handlers.uncaughtException?.("thrown text");
  await advanceTime(0);
  assert.equal(exit.mock.callCount(), 1);
});

test("only critical unhandled rejections are fatal", async () => {
  handlers.unhandledRejection?.(new Error("The network is gone"));
  handlers.unhandledRejection?.(undefined);
  assert.equal(errorDialog.shown.mock.callCount(), 0);
  assert.equal(terminal.isTerminalActionActive(), false);
  // Matches by the start of the message, so the module name may vary.
  handlers.unhandledRejection?.(new Error("Cannot access native module 'sqlite'"));
  assert.equal(errorDialog.shown.mock.callCount(), 1);
});
