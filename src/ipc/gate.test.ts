/*
 * Exercises the gate's handler and listener wrappers with a fake page instead of a running
 * Electron. Events built by `openPage` go straight into the wrapped functions, and the tests check
 * what reaches the inner handler, how a refusal is worded and what is logged. All tests share one
 * `warnings` array, which a logger sink fills and a hook empties after each test.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { afterEach, mock, test } from "node:test";
import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from "electron";
import { registerLoggerSink } from "../logging/logger.shared.ts";
import { createValidatedIpcHandler, createValidatedIpcListener } from "./gate.ts";

mock.method(console, "warn", () => {});
const warnings: unknown[] = [];
// Values are stored flat, without level or scope, so the assertions compare plain message strings.
registerLoggerSink({ onLog: (_level, _scope, values) => warnings.push(...values) });
afterEach(() => {
  // Empties the array in place, because the sink holds a reference to this same array.
  warnings.length = 0;
});

/**
 * Builds a page that is an event emitter, so that code can subscribe to its navigation events,
 * along with functions that make its document go away.
 */
function openPage() {
  const page = Object.assign(new EventEmitter(), {
    id: 1,
    mainFrame: { processId: 7, frameToken: "first document" },
  });
  return {
    page: page as unknown as WebContents,
    /** Ways in which the calling document can go away. */
    leave: {
      "changes its main frame": () => {
        // As in Electron, the same object follows the frame.
        page.mainFrame.frameToken = "second document";
      },
      "navigates in the same frame": () => page.emit("did-navigate"),
      "is destroyed": () =>
        Object.defineProperty(page, "mainFrame", {
          // Replaces the data property by a getter that throws. The gate must turn this into its
          // own refusal, as the test expects that message and not the TypeError.
          get() {
            throw new TypeError("Object has been destroyed");
          },
        }),
    },
    // The default applies to undefined but not to null, which lets a test pass null for a frame
    // that no longer exists.
    messageFrom: (senderFrame: unknown = page.mainFrame) =>
      ({ sender: page, senderFrame }) as unknown as IpcMainInvokeEvent & IpcMainEvent,
  };
}

/**
 * The spaces around `s` show that the handler receives the parsed, trimmed value and not the
 * original object.
 */
const tab = { serverId: " s ", tabId: "t" };

test("passes the sender and the validated arguments to the handler", async () => {
  const { page, messageFrom } = openPage();
  const handler = mock.fn((_sender: WebContents, _tab: unknown) => true);
  const call = createValidatedIpcHandler("wcv/set-active", handler, {
    mainFrameOnly: true,
    // An asynchronous verdict takes the path on which the gate awaits and then checks the document
    // again.
    isAllowedSender: async () => true,
  });
  assert.equal(await call(messageFrom(), tab), true);
  assert.deepEqual(handler.mock.calls[0]?.arguments, [page, { serverId: "s", tabId: "t" }]);
});

test("rejects with the handler's error", async () => {
  const call = createValidatedIpcHandler("wcv/hide-all", () => {
    // A synchronous throw still becomes a rejection, since the gate calls the handler inside an
    // async function.
    throw new Error("No window");
  });
  await assert.rejects(call(openPage().messageFrom()), { message: "No window" });
});

test("rejects a subframe without calling isAllowedSender", async () => {
  const isAllowedSender = mock.fn(() => true);
  const options = { mainFrameOnly: true, isAllowedSender };
  const call = createValidatedIpcHandler("wcv/hide-all", () => {}, options);
  const { messageFrom } = openPage();
  const refusal = { message: "IPC request not permitted from subframe: wcv/hide-all" };
  // The process id equals the main frame's and only the token differs, so comparing process ids
  // would not be enough.
  await assert.rejects(call(messageFrom({ processId: 7, frameToken: "embedded" })), refusal);
  await assert.rejects(call(messageFrom(null)), refusal);
  // The frame check has to come first, so that a subframe cannot trigger the possibly slow sender
  // check.
  assert.equal(isAllowedSender.mock.callCount(), 0);
});

test("rejects a disallowed sender without parsing or logging its arguments", async () => {
  // The extra argument would be invalid for this channel. The single warning about permission
  // shows that the sender was judged before the arguments were parsed.
  const call = createValidatedIpcHandler("wcv/hide-all", () => {}, { isAllowedSender: () => false });
  await assert.rejects(call(openPage().messageFrom(), "too much"), {
    message: "IPC request not permitted: wcv/hide-all",
  });
  assert.deepEqual(warnings, ["[ipc] Rejected wcv/hide-all; IPC request not permitted"]);
});

// After the frame token changes, the event's frame and the page's main frame are still one object
// and would match, so the gate needs the identity copied before the wait. A navigation in the same
// frame leaves that identity unchanged and has to be noticed through the page itself.
for (const way of ["changes its main frame", "navigates in the same frame", "is destroyed"] as const) {
  test(`rejects a call if the page ${way} during authorisation`, async () => {
    const { messageFrom, leave } = openPage();
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const handler = mock.fn(() => {});
    const options = { mainFrameOnly: true, isAllowedSender: () => promise };
    // The call runs up to the pending verdict before it returns. The page must leave after this
    // line and before `resolve`, otherwise the change would not fall within the authorisation.
    const call = createValidatedIpcHandler("wcv/hide-all", handler, options)(messageFrom());
    leave[way]();
    resolve(true);
    await assert.rejects(call, {
      message: "IPC request frame changed during authorization: wcv/hide-all",
    });
    assert.equal(handler.mock.callCount(), 0);
  });
}

test("logs only the paths of invalid arguments, at most twenty", async () => {
  const { messageFrom } = openPage();
  const hideAll = createValidatedIpcHandler("wcv/hide-all", () => {});
  await assert.rejects(hideAll(messageFrom(), "secret"), { message: "Invalid IPC arguments: wcv/hide-all" });
  // The channel takes no arguments, so the surplus one is an issue of the argument list itself and
  // has no index to report.
  assert.deepEqual(warnings, ["[ipc] Rejected invalid arguments for wcv/hide-all; paths=<root>"]);

  warnings.length = 0;
  const showMenu = createValidatedIpcHandler("chrome-bar/show-popup-menu", () => null);
  // All 25 entries are invalid, yet the expected path list stops at index 19.
  await assert.rejects(showMenu(messageFrom(), { items: Array(25).fill("secret") }));
  const paths = Array.from({ length: 20 }, (_, index) => `0.items.${index}`).join(", ");
  assert.deepEqual(warnings, [
    `[ipc] Rejected invalid arguments for chrome-bar/show-popup-menu; paths=${paths}`,
  ]);
});

test("rejects a value with enough issues to overflow Zod's stack", async () => {
  const seed = createValidatedIpcHandler("palvix/seed-workspace-auth", () => {});
  // The same row is repeated 10,000 times with 32 origins each, which gives 320,000 entries to
  // check without building them separately.
  const workspaces = Array(10_000).fill({ previousWorkspaceOrigins: Array(32).fill("") });
  await assert.rejects(seed(openPage().messageFrom(), { workspaces }), {
    message: "Invalid IPC arguments: palvix/seed-workspace-auth",
  });
});

test("drops one-way messages: silently for a disallowed sender, with a warning for invalid arguments", (t) => {
  // Mocks the clock, on which the log's repeat limit depends, so that the test can move past the
  // limit without waiting.
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const listener = mock.fn();
  const { messageFrom } = openPage();
  const event = messageFrom();
  const isCard = mock.fn(() => false);
  // The height is invalid as well, so an empty log shows that the sender check returned before any
  // parsing.
  createValidatedIpcListener("native-card/resize", listener, isCard)(event, 2001);
  assert.deepEqual(warnings, []);

  const resize = createValidatedIpcListener("native-card/resize", listener);
  // Three different faults, too large, negative and fractional, produce the same path and count as
  // repeats of one warning.
  for (const height of [2001, -1, 10.5]) resize(event, height);
  const warning = "[ipc] Rejected invalid native-card/resize; paths=0";
  assert.deepEqual(warnings, [warning], "a flood of messages must not flood the log");
  // After a minute the same warning is let through again.
  t.mock.timers.tick(60_000);
  resize(event, 2001);
  assert.deepEqual(warnings, [warning, warning]);
  assert.equal(listener.mock.callCount(), 0);

  // The upper limit itself is valid. Being the listener's first recorded call, it also confirms
  // that nothing was delivered earlier.
  resize(event, 2000);
  assert.deepEqual(listener.mock.calls[0]?.arguments, [event, 2000]);
});
