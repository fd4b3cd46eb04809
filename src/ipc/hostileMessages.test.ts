import assert from "node:assert/strict";
import { after, mock, test } from "node:test";
import type { IpcMainInvokeEvent } from "electron";
import * as z from "zod/mini";
import { registerLoggerSink } from "../logging/logger.shared.ts";
import { type DesktopIpcChannel, desktopIpcContracts } from "./contracts.shared.ts";
import { createValidatedIpcHandler } from "./gate.ts";

type Path = readonly (string | number)[];
type Fields = Record<string | number, unknown>;

const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value) && !ArrayBuffer.isView(value);

const SAMPLES = [
  "abcdefgh",
  "https://design.palvix.example/",
  "ana@palvix.example",
  "persist:palvix",
  "video/webm",
  "@app:e1",
  "0b8f4a52-33c1-4b0e-9c53-0d7c1f6a2e11",
  "a".repeat(43),
  1,
  true,
  new Uint8Array(4),
];

/** Generates valid values for a schema, enough to cover every branch of every union. */
function examplesOf(schema: z.core.$ZodType): unknown[] {
  const { def } = (schema as z.core.$ZodTypes)._zod;
  switch (def.type) {
    case "tuple":
      return zip(def.items.map(examplesOf));
    case "object": {
      const keys = Object.keys(def.shape);
      return zip(keys.map((key) => examplesOf(def.shape[key]!))).map((values) =>
        Object.fromEntries(keys.map((key, index) => [key, values[index]])),
      );
    }
    case "array":
      return [examplesOf(def.element).flatMap((example) => [example, example])];
    case "pipe":
      return examplesOf(def.out);
    case "union":
      return def.options.flatMap(examplesOf);
    case "optional":
    case "nullable":
      return examplesOf(def.innerType);
    case "enum":
      return [Object.values(def.entries)[0]];
    case "literal":
      return [def.values[0]];
    default:
      return [SAMPLES.find((sample) => z.safeParse(schema, sample).success)];
  }
}

function zip(columns: readonly unknown[][]): unknown[][] {
  const length = Math.max(1, ...columns.map((column) => column.length));
  return Array.from({ length }, (_, index) => columns.map((column) => column[index % column.length]));
}

function positionsIn(value: unknown, path: Path = []): Path[] {
  const isList = Array.isArray(value);
  if (!isList && !isRecord(value)) return [path];
  const inner = Object.entries(value).flatMap(([key, child]) =>
    positionsIn(child, [...path, isList ? Number(key) : key]),
  );
  return path.length > 0 ? [path, ...inner] : inner;
}

function replaceAt(value: unknown, [key, ...rest]: Path, change: (old: unknown) => unknown): unknown {
  if (key === undefined) return change(value);
  const copy = (Array.isArray(value) ? [...value] : { ...(value as Fields) }) as Fields;
  copy[key] = replaceAt(copy[key], rest, change);
  return copy;
}

const MARK = "what-the-page-sent";

const REPLACEMENTS = new Map<string, unknown>([
  ["NaN", Number.NaN],
  ["a bigint", 7n],
  ["a huge string", MARK.repeat(100_000)],
  ["a huge array", Array(50_000).fill(MARK)],
  ["a sparse array of maximum length", Array(2 ** 32 - 1)],
  ["a huge typed array", new Uint16Array(5_000_000)],
  ["a huge boxed string", Object(MARK.repeat(300_000))],
  ["a deep record", JSON.parse(`${'{"a":'.repeat(5000)}"${MARK}"${"}".repeat(5000)}`)],
  ["a record that poses as a string", { length: 1, toString: MARK, valueOf: MARK }],
]);

function withField(record: unknown, key: string): unknown {
  return Object.defineProperty({ ...(record as object) }, key, { value: { [MARK]: MARK }, enumerable: true });
}

/** Yields variants of valid arguments, each with exactly one fault. */
function* hostileVariantsOf(args: unknown[]): Generator<[fault: string, args: unknown[]]> {
  yield ["one argument too many", [...args, MARK]];
  for (const path of positionsIn(args)) {
    const place = path.join(".");
    for (const [what, replacement] of REPLACEMENTS) {
      yield [`${what} at ${place}`, replaceAt(args, path, () => replacement) as unknown[]];
    }
    if (!isRecord(path.reduce<unknown>((holder, key) => (holder as Fields)[key], args))) continue;
    for (const key of ["surprise", "__proto__", "constructor"]) {
      const extended = replaceAt(args, path, (record) => withField(record, key));
      yield [`the extra field ${key} at ${place}`, extended as unknown[]];
    }
  }
}

/**
 * Faults that open contracts accept, because their handlers read only known fields. All other records are
 * strict.
 */
const OPEN_PLACES: Partial<Record<DesktopIpcChannel, RegExp>> = {
  "palvix/pending-login-update": /extra field .* at 0$/,
  "palvix/pending-login-commit": /extra field .* at 0$/,
  "palvix/commit-auth-action": /extra field .* at 0$|at 0\.payload$/,
  "notifications/create-direct": /extra field .* at 0$/,
  "notifications/direct-event": /extra field .* at 2$|at 2\.detail$/,
  "call-island/set-call": /record at 0$|extra field .* at 0$|poses as a string at 0$/,
};

const frame = { processId: 1, frameToken: "main" };
const event = { sender: { id: 1, mainFrame: frame }, senderFrame: frame } as unknown as IpcMainInvokeEvent;

mock.method(console, "warn", () => {});
mock.timers.enable({ apis: ["Date"], now: Date.now() });
const lines: string[] = [];
after(registerLoggerSink({ onLog: (_level, _scope, values) => lines.push(values.join(" ")) }));

async function assertRefusesHostileMessages(channel: DesktopIpcChannel) {
  let delivered: unknown[] | undefined;
  const handler = createValidatedIpcHandler(channel, (_sender, ...args: unknown[]) => {
    delivered = args;
    return undefined as never;
  });
  for (const args of examplesOf(desktopIpcContracts()[channel].args) as unknown[][]) {
    await handler(event, ...args);
    assert.deepEqual(delivered, args);
    for (const [fault, hostileArgs] of hostileVariantsOf(args)) {
      delivered = undefined;
      lines.length = 0;
      // A channel logs invalid arguments at most once a minute.
      mock.timers.tick(60_000);
      // CPU time, because a busy machine may suspend this process.
      const start = process.threadCpuUsage();
      const failure = await handler(event, ...hostileArgs).then(
        () => undefined,
        (error: Error) => error.message,
      );
      const { user, system } = process.threadCpuUsage(start);
      assert.ok(user + system < 250_000, `${channel} was too slow on ${fault}`);
      if (OPEN_PLACES[channel]?.test(fault)) {
        const records = (delivered ?? []).filter(isRecord);
        assert.ok(delivered && records.every((record) => !Object.hasOwn(record as object, "__proto__")));
        continue;
      }
      assert.equal(failure, `Invalid IPC arguments: ${channel}`, fault);
      assert.equal(delivered, undefined, fault);
      assert.equal(lines.length, 1, fault);
      assert.ok(lines[0]!.startsWith(`[ipc] Rejected invalid arguments for ${channel}; paths=`), lines[0]);
      assert.ok(!lines[0]!.includes(MARK), lines[0]);
    }
  }
}

const channels = Object.keys(desktopIpcContracts()) as DesktopIpcChannel[];

test("every channel rejects hostile arguments quickly and does not log them", async () => {
  assert.equal(channels.length, 135);
  for (const channel of channels) await assertRefusesHostileMessages(channel);
});
