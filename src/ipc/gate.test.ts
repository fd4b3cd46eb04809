import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { afterEach, mock, test } from "node:test";
import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from "electron";
import { registerLoggerSink } from "../logging/logger.shared.ts";
import { createValidatedIpcHandler, createValidatedIpcListener } from "./gate.ts";

mock.method(console, "warn", () => {});
const warnings: unknown[] = [];
registerLoggerSink({ onLog: (_level, _scope, values) => warnings.push(...values) });
afterEach(() => {
  warnings.length = 0;
});

function openPage() {
  const page = Object.assign(new EventEmitter(), {
    id: 1,
    mainFrame: { processId: 7, frameToken: "first document" },
  });
  return {
    page: page as unknown as WebContents,
    /** What may end the document that is calling. */
    leave: {
      "for another frame": () => {
        page.mainFrame = { processId: 7, frameToken: "second document" };
      },
      "within its frame": () => page.emit("did-navigate"),
      "for good": () =>
        Object.defineProperty(page, "mainFrame", {
          get() {
            throw new TypeError("Object has been destroyed");
          },
        }),
    },
    messageFrom: (senderFrame: unknown = page.mainFrame) =>
      ({ sender: page, senderFrame }) as unknown as IpcMainInvokeEvent & IpcMainEvent,
  };
}

const tab = { serverId: " s ", tabId: "t" };

test("a call reaches its handler with the sender and the checked arguments", async () => {
  const { page, messageFrom } = openPage();
  const handler = mock.fn((_sender: WebContents, _tab: unknown) => true);
  const call = createValidatedIpcHandler("wcv/set-active", handler, {
    mainFrameOnly: true,
    isAllowedSender: async () => true,
  });
  assert.equal(await call(messageFrom(), tab), true);
  assert.deepEqual(handler.mock.calls[0]?.arguments, [page, { serverId: "s", tabId: "t" }]);
});

test("a handler's failure is the call's failure", async () => {
  const call = createValidatedIpcHandler("wcv/hide-all", () => {
    throw new Error("No window");
  });
  await assert.rejects(call(openPage().messageFrom()), { message: "No window" });
});

test("an embedded frame is refused before anybody is asked about its page", async () => {
  const isAllowedSender = mock.fn(() => true);
  const options = { mainFrameOnly: true, isAllowedSender };
  const call = createValidatedIpcHandler("wcv/hide-all", () => {}, options);
  const { messageFrom } = openPage();
  const refusal = { message: "IPC request not permitted from subframe: wcv/hide-all" };
  await assert.rejects(call(messageFrom({ processId: 7, frameToken: "embedded" })), refusal);
  await assert.rejects(call(messageFrom(null)), refusal);
  assert.equal(isAllowedSender.mock.callCount(), 0);
});

test("a foreign page is refused, and its arguments are neither read nor logged", async () => {
  const call = createValidatedIpcHandler("wcv/hide-all", () => {}, { isAllowedSender: () => false });
  await assert.rejects(call(openPage().messageFrom(), "too much"), {
    message: "IPC request not permitted: wcv/hide-all",
  });
  assert.deepEqual(warnings, ["[ipc] Rejected wcv/hide-all; IPC request not permitted"]);
});

for (const way of ["for another frame", "within its frame", "for good"] as const) {
  test(`a document that the page leaves ${way} while it is being authorised is refused`, async () => {
    const { messageFrom, leave } = openPage();
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const handler = mock.fn(() => {});
    const options = { mainFrameOnly: true, isAllowedSender: () => promise };
    const call = createValidatedIpcHandler("wcv/hide-all", handler, options)(messageFrom());
    leave[way]();
    resolve(true);
    await assert.rejects(call, {
      message: "IPC request frame changed during authorization: wcv/hide-all",
    });
    assert.equal(handler.mock.callCount(), 0);
  });
}

test("rejected arguments are logged by their paths, twenty at most", async () => {
  const { messageFrom } = openPage();
  const hideAll = createValidatedIpcHandler("wcv/hide-all", () => {});
  await assert.rejects(hideAll(messageFrom(), "secret"), { message: "Invalid IPC arguments: wcv/hide-all" });
  assert.deepEqual(warnings, ["[ipc] Rejected invalid arguments for wcv/hide-all; paths=<root>"]);

  warnings.length = 0;
  const showMenu = createValidatedIpcHandler("chrome-bar/show-popup-menu", () => null);
  await assert.rejects(showMenu(messageFrom(), { items: Array(25).fill("secret") }));
  const paths = Array.from({ length: 20 }, (_, index) => `0.items.${index}`).join(", ");
  assert.deepEqual(warnings, [
    `[ipc] Rejected invalid arguments for chrome-bar/show-popup-menu; paths=${paths}`,
  ]);
});

test("a value with more issues than the validator can gather is refused like any other", async () => {
  const seed = createValidatedIpcHandler("palvix/seed-workspace-auth", () => {});
  const workspaces = Array(10_000).fill({ previousWorkspaceOrigins: Array(32).fill("") });
  await assert.rejects(seed(openPage().messageFrom(), { workspaces }), {
    message: "Invalid IPC arguments: palvix/seed-workspace-auth",
  });
});

test("one-way messages are dropped: a stranger's without a trace, bad arguments with a warning", () => {
  const listener = mock.fn();
  const { messageFrom } = openPage();
  const event = messageFrom();
  const isCard = mock.fn(() => false);
  createValidatedIpcListener("native-card/resize", listener, isCard)(event, 2001);
  assert.deepEqual(warnings, []);

  const resize = createValidatedIpcListener("native-card/resize", listener);
  for (const height of [2001, -1, 10.5]) resize(event, height);
  assert.deepEqual(warnings, Array(3).fill("[ipc] Rejected invalid native-card/resize; paths=0"));
  assert.equal(listener.mock.callCount(), 0);

  resize(event, 2000);
  assert.deepEqual(listener.mock.calls[0]?.arguments, [event, 2000]);
});
