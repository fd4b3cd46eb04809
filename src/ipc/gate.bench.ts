/*
 * Measures what the validating gate adds to an IPC call, by timing two gated handlers and one bare
 * async function with the same fake event. Each call's best average over several rounds is kept,
 * and the gated times are divided by the bare one to give a ratio.
 */
import type { IpcMainInvokeEvent } from "electron";
import { createValidatedIpcHandler } from "./gate.ts";

/**
 * With 7 rounds, each function is called 350,000 times.
 */
const CALLS = 50_000;
const ROUNDS = 7;

const frame = { processId: 1, frameToken: "main" };
/**
 * The sending frame is the sender's own main frame, so the calls pass the `mainFrameOnly` check
 * and run the full path.
 */
const event = { sender: { id: 1, mainFrame: frame }, senderFrame: frame } as unknown as IpcMainInvokeEvent;

const mainFrameOnly = { mainFrameOnly: true };

/**
 * `tag` and `silent` are not named in the channel's schema, which is an open record.
 */
const notification = {
  title: "Ana in Design",
  body: "The new icons are in the shared folder; have a look before lunch?",
  canReply: true,
  actions: [{ title: "Mark as read" }],
  tag: "message-8841",
  silent: false,
};

const mountRequest = {
  serverId: "palvix:workspace-user:1842:design.palvix.example",
  serverUrl: "https://design.palvix.example/",
  tabId: "__home__",
  url: "https://design.palvix.example/chat/inbox?thread=4711",
  partition: "persist:palvix-workspace-user-v2-1842-mZ1rWq",
  initialBounds: { x: 0, y: 38, width: 1000, height: 562 },
  activate: true,
};

type Call = () => Promise<unknown>;

async function timeOf(call: Call): Promise<number> {
  const start = performance.now();
  // Awaiting each call keeps them sequential, so the cost of settling the promise is counted too.
  for (let index = 0; index < CALLS; index += 1) await call();
  // Converts milliseconds per batch to microseconds per call: 100 ms / 50,000 * 1000 = 2 µs.
  return ((performance.now() - start) / CALLS) * 1000;
}

/** Returns each call's best time. Rounds are interleaved so that machine load affects all calls alike. */
async function timesOf(calls: readonly Call[]): Promise<number[]> {
  // Starting at infinity makes the first round's time replace it.
  const best = calls.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const [index, call] of calls.entries()) best[index] = Math.min(best[index]!, await timeOf(call));
  }
  return best;
}

export default async function benchmarkGate() {
  const raw = async (_event: IpcMainInvokeEvent, _request: unknown) => null;
  const notify = createValidatedIpcHandler("notifications/create-direct", () => undefined, mainFrameOnly);
  const mount = createValidatedIpcHandler("wcv/mount", () => null, mainFrameOnly);
  // The bare call must stay first, since destructuring splits it off, and the gated ones must keep
  // the order of the labels below.
  const [rawTime, ...gatedTimes] = await timesOf([
    () => raw(event, mountRequest),
    () => notify(event, notification),
    () => mount(event, mountRequest),
  ]);
  return ["workspace notification", "mount request"].map((message, index) => ({
    name: `${message} through the gate against a raw call`,
    ratio: gatedTimes[index]! / rawTime!,
    detail: `${gatedTimes[index]!.toFixed(2)} µs, ${rawTime!.toFixed(2)} µs without the gate`,
  }));
}
