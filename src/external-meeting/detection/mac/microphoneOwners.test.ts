import assert from "node:assert/strict";
import childProcess from "node:child_process";
import { EventEmitter } from "node:events";
import { syncBuiltinESMExports } from "node:module";
import { PassThrough } from "node:stream";
import { beforeEach, mock, type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { screen } from "electron";
import { createMicrophoneUsers } from "../microphoneUsers.ts";
import { createBuiltInMicrophoneChoice, parseAudioDevices } from "./builtInMicrophone.ts";
import { type MicCheckHelper, parseMicCheckOutput } from "./micCheck.ts";

const ZOOM = { pid: 7, name: "zoom.us", bundleIdentifier: "us.zoom.xos" };
const SLACK = { pid: 8, name: "Slack" };

const print = (activeInputProcesses: unknown[], fields: object = {}) =>
  JSON.stringify({ schemaVersion: 1, status: "ok", activeInputProcesses, ...fields });

for (const level of ["debug", "error"] as const) mock.method(console, level, () => {});

class Child extends EventEmitter {
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  kill = mock.fn(() => true);
}

const children: Child[] = [];
mock.method(childProcess, "spawn", () => {
  children.push(new Child());
  return children.at(-1) as never;
});
syncBuiltinESMExports();

Object.defineProperty(process, "platform", { value: "darwin" });

beforeEach((context) => {
  children.length = 0;
  const { timers } = (context as TestContext).mock;
  timers.enable({ apis: ["setTimeout", "Date"], now: 1_700_000_000_000 });
});

/** `answer` stands for a run of the helper that exits at once. */
function createUsers(answer: () => string) {
  const run = mock.fn(async (_args: readonly string[]) => answer());
  const helper = { run, ensureMicCheckBinary: async () => "/mic-check" } as unknown as MicCheckHelper;
  return { users: createMicrophoneUsers(helper), run, helper };
}

test("reads the processes from an answer and leaves out invalid ones", () => {
  const invalid = [
    { ...ZOOM, pid: 0 },
    { ...ZOOM, name: "x".repeat(201) },
    { ...ZOOM, bundleIdentifier: "a\tb" },
  ];
  assert.deepEqual(parseMicCheckOutput(print([ZOOM, ...invalid, SLACK]))?.processes, [ZOOM, SLACK]);
  for (const text of [
    "",
    "[]",
    print([], { schemaVersion: 2 }),
    print([], { status: "odd" }),
    '{"schemaVersion":1}',
  ])
    assert.equal(parseMicCheckOutput(text), undefined);
});

test("answers from the running helper, and runs it once where that has no answer", async (t) => {
  const { users, run } = createUsers(() => print([SLACK]));
  const onChange = t.mock.fn();
  users.watch(onChange);
  await settle();
  const waiting = users.detectActiveInputProcesses();
  children[0]!.stdout.write(`${print([ZOOM])}\n${print([], { schemaVersion: 2 })}\n`);
  assert.deepEqual(await waiting, [ZOOM]);
  assert.deepEqual([onChange.mock.callCount(), run.mock.callCount()], [1, 0]);

  children[0]!.stdout.write(`${print([], { status: "error" })}\n`);
  await settle();
  assert.deepEqual(await users.detectActiveInputProcesses(), [SLACK]);

  children[0]!.emit("exit", 1);
  assert.deepEqual(await users.detectActiveInputProcesses(), [SLACK]);
  t.mock.timers.tick(1000);
  await settle();
  const late = users.detectActiveInputProcesses();
  t.mock.timers.tick(1500);
  assert.deepEqual(await late, [SLACK]);
  assert.equal(children.length, 2);
  users.dispose();
  assert.deepEqual([children[1]!.stdin.writableEnded, children[1]!.kill.mock.callCount()], [true, 1]);
});

test("stops asking once the helper has said that macOS does not tell", async () => {
  const { users, run } = createUsers(() => print([], { status: "unsupported" }));
  assert.equal(await users.detectActiveInputProcesses(), undefined);
  assert.deepEqual([users.isNativeOwnershipDetectionUnsupported, users.nativeHelperRetryAfter], [true, 0]);
  await users.detectActiveInputProcesses();
  users.watch(() => {});
  assert.deepEqual([run.mock.callCount(), children.length], [1, 0]);
});

test("waits longer after each failure, up to five minutes", async () => {
  let output = "nonsense";
  const { users, run } = createUsers(() => output);
  const delays: number[] = [];
  for (let count = 0; count < 7; count += 1) {
    // Concurrent callers share one run.
    await Promise.all([users.detectActiveInputProcesses(), users.detectActiveInputProcesses()]);
    delays.push((users.nativeHelperRetryAfter - Date.now()) / 1000);
  }
  assert.deepEqual(delays, [15, 30, 60, 120, 240, 300, 300]);
  assert.equal(run.mock.callCount(), 7);
  output = print([]);
  await users.detectActiveInputProcesses();
  assert.equal(users.nativeHelperRetryAfter, 0);
});

test("prefers the Mac's own microphone to that of a Bluetooth headset", async (t) => {
  let hasOwnDisplay = true;
  t.mock.method(screen, "getAllDisplays", () => [{ internal: hasOwnDisplay }] as never);
  const answer = { status: "ok", defaultInputTransport: "bluetooth", builtInInputName: "MacBook Microphone" };
  const { helper, run } = createUsers(() => JSON.stringify(answer));
  const choose = createBuiltInMicrophoneChoice(helper);
  assert.deepEqual(await Promise.all([choose(), choose()]), ["MacBook Microphone", "MacBook Microphone"]);
  answer.defaultInputTransport = "builtin";
  assert.equal(await choose(), "MacBook Microphone");
  t.mock.timers.tick(120_000);
  assert.equal(await choose(), null);
  hasOwnDisplay = false;
  t.mock.timers.tick(120_000);
  assert.equal(await choose(), null);
  assert.equal(run.mock.callCount(), 2);
});

test("reads the microphones' connections from system_profiler", () => {
  const device = (name: string, transport: string, fields: object = {}) => ({
    _name: name,
    coreaudio_device_transport: transport,
    coreaudio_device_input: 1,
    ...fields,
  });
  const isDefault = { coreaudio_default_audio_input_device: "spaudio_yes" };
  const parse = (...devices: unknown[]) =>
    parseAudioDevices(JSON.stringify({ SPAudioDataType: [null, { _items: devices }] }));
  const own = device("MacBook Microphone", "coreaudio_device_type_builtin");
  const speakers = { ...own, _name: "Speakers", coreaudio_device_input: undefined };
  const headset = device("AirPods", "coreaudio_device_type_bluetooth", isDefault);
  assert.deepEqual(parse(1, speakers, own, headset), {
    isBluetooth: true,
    builtInInputName: "MacBook Microphone",
  });
  assert.deepEqual(parse(headset, speakers), { isBluetooth: true, builtInInputName: null });
  assert.equal(parse({ ...own, ...isDefault }).isBluetooth, false);
});
