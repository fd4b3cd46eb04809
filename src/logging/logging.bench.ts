import { sanitizeValueForConsole } from "./scrubbing.shared.ts";

/** Typical log lines: short messages, small objects and an occasional URL. */
const LINES: readonly (readonly unknown[])[] = [
  ["Workspace view attached"],
  ["[reducer] Ignoring a tab without a workspace"],
  ["Start-up step done:", { step: "hydrateState", durationMs: 41 }],
  ["View navigated:", { serverId: "palvix:workspace-user:4711", isMainFrame: true, httpStatus: 200 }],
  ["Loaded in 312 ms, 4 tabs restored"],
  ["Mounting", "https://team.example.com/rooms/42?tab=files"],
  ["Unread count changed", { badge: 3, workspaceId: 12, isFocused: false }],
  [
    "Failed to reach the service, next attempt in 30 s",
    { attempt: 2, retryCount: 5, errorName: "TypeError" },
  ],
  ["Display metrics changed", { bounds: { x: 0, y: 25, width: 1512, height: 944 }, scaleFactor: 2 }],
  ["Power monitor: resume"],
];
const ROUNDS = 100;

function millisecondsFor(write: (line: readonly unknown[]) => unknown): number {
  const start = performance.now();
  for (let round = 0; round < ROUNDS; round += 1) for (const line of LINES) write(line);
  return performance.now() - start;
}

function fastestOf(attempts: number, write: (line: readonly unknown[]) => unknown): number {
  return Math.min(...Array.from({ length: attempts }, () => millisecondsFor(write)));
}

export default async function benchLogging() {
  const scrubbing = fastestOf(50, (line) => line.map(sanitizeValueForConsole));
  const serializing = fastestOf(50, (line) => JSON.stringify(line));
  return [
    {
      name: "scrubbing a thousand log lines, against JSON.stringify of them",
      ratio: scrubbing / serializing,
      detail: `${scrubbing.toFixed(2)} ms against ${serializing.toFixed(2)} ms`,
    },
  ];
}
