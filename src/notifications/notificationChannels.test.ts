/*
 * Drives the two notification channels through a hand-made IPC registry. Registration fills the
 * `handlers` map, and `call` builds an event and invokes the handler found there, so the requests
 * pass through the channels' own checks. The runtime is installed before registration so that the
 * handlers land in that map. One notification's id is carried from its creation to the closes at
 * the end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { IpcMainInvokeEvent } from "electron";
import { claimTerminalAction, releaseTerminalAction } from "../lifecycle/terminalAction.ts";
import { installMainRuntime } from "../platform/mainRuntime.ts";
import {
  createTestNotifications,
  settle,
  shownNotifications,
} from "../testing/notifications/testNotifications.ts";
import { HERE, TestPage } from "../testing/testPages.ts";
import { registerNotificationChannels } from "./notificationChannels.ts";

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => Promise<string | undefined>;

test("a page can show notifications from its workspace's frames, and close only its own", async (t) => {
  const handlers = new Map<string, Handler>();
  const channels = {
    handle: (channel: string, handler: Handler) => handlers.set(channel, handler),
    removeHandler: (channel: string) => handlers.delete(channel),
  };
  installMainRuntime({ channels, listPages: () => [] } as never);
  const { page, advance } = createTestNotifications(t);
  const other = new TestPage(t, "other");
  t.after(registerNotificationChannels());

  const call = (channel: string, sender: TestPage, argument: unknown, frameUrl = sender.url) => {
    const senderFrame = { ...sender.mainFrame, url: frameUrl };
    const event = { sender: sender.contents, senderFrame, processId: 7, frameId: sender.id };
    return handlers.get(`notifications/${channel}`)!(event as unknown as IpcMainInvokeEvent, argument);
  };
  const create = (request: object, frameUrl?: string) => call("create-direct", page, request, frameUrl);

  assert.equal(await create({ title: "A" }, "https://elsewhere.example/"), undefined);
  const id = await create({ title: "A" }, `${HERE}embedded`);
  // While a terminal action is claimed, a valid request resolves to undefined but a malformed one
  // still rejects, since the arguments are parsed before availability is checked.
  claimTerminalAction("quit");
  assert.equal(await create({ title: "B" }), undefined);
  await assert.rejects(create({ title: "" }), {
    message: "Invalid IPC arguments: notifications/create-direct",
  });
  releaseTerminalAction("quit");
  await settle();
  const titles = () => shownNotifications.list().map(({ title }) => title);
  await call("destroy-direct", other, id);
  // A close accepted from the other page would wait for the 2000 ms minimum lifetime, so the title
  // proves nothing until that has passed. The owner's close then takes effect at once.
  await advance(2000);
  assert.deepEqual(titles(), ["A"]);
  await call("destroy-direct", page, id);
  assert.deepEqual(titles(), []);
});
