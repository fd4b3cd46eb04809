import assert from "node:assert/strict";
import { mock, test } from "node:test";
import {
  parseActiveWindowsMicrophoneConsentEntries,
  parseWindowsHelperConsentEntries,
} from "./consentEntries.ts";
import { createWindowsProcessLivenessProbe, type ProcessStartObservation } from "./liveProcesses.ts";
import { createWindowsMicrophoneProbe } from "./microphoneOwners.ts";

const NOW = Date.UTC(2026, 5, 1, 12);
const MINUTE = 60_000;
const STORE = "HKEY_CURRENT_USER\\SOFTWARE\\ConsentStore\\microphone";

for (const level of ["warn", "error"] as const) mock.method(console, level, () => {});

const toFileTime = (unixMs: number) => (BigInt(unixMs) + 11_644_473_600_000n) * 10_000n;
const toKey = (executablePath: string) => `${STORE}\\NonPackaged\\${executablePath.replaceAll("\\", "#")}`;

test("reads the open sessions from the registry and from the helper alike", () => {
  const cases: [start: number | undefined, stop: bigint | undefined, isOpen: boolean][] = [
    [NOW - MINUTE, 0n, true],
    [NOW + 59 * MINUTE, 0n, true],
    [NOW + 120 * MINUTE, 0n, false],
    [NOW - 25 * 60 * MINUTE, 0n, false],
    [NOW - MINUTE, toFileTime(NOW), false],
    [NOW - MINUTE, undefined, false],
    [undefined, 0n, false],
  ];
  for (const [start, stop, isOpen] of cases) {
    const value = (name: string, ticks: bigint | undefined) =>
      ticks === undefined ? [] : [`    LastUsedTime${name}    REG_QWORD    0x${ticks.toString(16)}`];
    const startTicks = start === undefined ? undefined : toFileTime(start);
    const lines = [STORE, "    Value    REG_SZ    Allow", "", `${STORE}\\MSTeams_8`];
    lines.push(...value("Start", startTicks), ...value("Stop", stop), "");
    const expected = isOpen ? [{ keyPath: `${STORE}\\MSTeams_8`, startedAtMs: start }] : [];
    assert.deepEqual(parseActiveWindowsMicrophoneConsentEntries(lines.join("\r\n"), NOW), expected);

    const entry = { keyPath: `${STORE}\\MSTeams_8`, start: startTicks?.toString(), stop: stop?.toString() };
    const hives = [
      { state: "ok", entries: [entry] },
      { state: "absent", entries: [] },
    ];
    assert.deepEqual(parseWindowsHelperConsentEntries({ hives }, NOW), expected);
  }
  for (const hives of [[], [{ state: "ok", entries: [] }], [1, 2], "none"]) {
    assert.equal(parseWindowsHelperConsentEntries({ hives }, NOW), undefined);
  }
});

/** Probes for a single session that began at `NOW`. */
async function probe(
  keyPath: string,
  processes: Partial<ProcessStartObservation>[] | undefined,
  includeUnknown = false,
) {
  const asked: string[] = [];
  const detect = createWindowsMicrophoneProbe({
    readConsentEntries: async () => [{ keyPath, startedAtMs: NOW }],
    async queryLiveProcesses(imageNames) {
      asked.push(...imageNames);
      return processes?.map((process) => ({ imageName: "", pid: 1, startedAtMs: 0, ...process }));
    },
  });
  const owners = await detect(includeUnknown);
  return { names: owners?.map(({ name }) => name), asked: asked.sort() };
}

test("names the application of a session if one of its programs is running", async () => {
  const zoom = toKey("C:\\Program Files\\Zoom\\bin\\Zoom.exe");
  const chrome = (channel: string) => toKey(`C:\\Program Files\\Google\\${channel}\\Application\\chrome.exe`);
  const cases: [key: string, imageName: string, startedAfter: number, names: string[]][] = [
    [zoom, "zoom.exe", 3000, ["Zoom"]],
    [zoom, "zoom.exe", 6000, []],
    [zoom, "other.exe", 0, []],
    [chrome("Chrome"), "chrome.exe", 0, ["Chrome"]],
    [chrome("Chrome Beta"), "chrome.exe", 0, ["Chrome Beta"]],
    [chrome("Chrome SxS"), "chrome.exe", 0, ["Chrome Canary"]],
    [`${STORE}\\MicrosoftTeams_8wekyb3d8bbwe`, "ms-teams.exe", 0, ["Teams"]],
    [toKey("C:\\Foo.exe"), "foo.exe", 0, []],
  ];
  for (const [key, imageName, startedAfter, names] of cases) {
    const found = await probe(key, [{ imageName, startedAtMs: NOW + startedAfter }]);
    assert.deepEqual(found.names, names, key);
  }
  const teams = await probe(`${STORE}\\MicrosoftTeams_8wekyb3d8bbwe`, []);
  assert.deepEqual(teams.asked, ["ms-teams.exe", "msteams.exe", "teams.exe"]);
  assert.equal((await probe(zoom, undefined)).names, undefined);
});

test("adds unknown applications only on request, and never this one", async () => {
  const cases: [key: string, names: string[]][] = [
    [toKey("C:\\Tools\\Foo.exe"), ["Foo.exe"]],
    [`${STORE}\\Some.Recorder_abc`, ["Unknown application"]],
    [toKey("C:\\Users\\Ada\\Zorbel.exe"), []],
    [`${STORE}\\Zorbel-Desktop_abc`, []],
  ];
  for (const [key, names] of cases) {
    const found = await probe(key, [{ imageName: "foo.exe" }, { imageName: "zorbel.exe" }], true);
    assert.deepEqual(found.names, names);
  }
});

test("checks the processes of a session at most every 30 seconds", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: NOW });
  const queryLiveProcesses = t.mock.fn(async () => [{ imageName: "zoom.exe", pid: 1, startedAtMs: 0 }]);
  const sessions = [toKey("C:\\Zoom.exe"), toKey("C:\\Zoom.exe").toUpperCase()];
  const detect = createWindowsMicrophoneProbe({
    readConsentEntries: async () => sessions.map((keyPath) => ({ keyPath, startedAtMs: NOW })),
    queryLiveProcesses,
  });
  assert.equal((await detect())?.length, 1);
  t.mock.timers.tick(29_999);
  await detect();
  assert.equal(queryLiveProcesses.mock.callCount(), 1);
  t.mock.timers.tick(1);
  await detect();
  assert.equal(queryLiveProcesses.mock.callCount(), 2);
});

test("reads the start of a program's processes once, and does without it for a while after a failure", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: NOW });
  let listed = [
    { imageName: "zoom.exe", pid: 1 },
    { imageName: "Teams.exe", pid: 2 },
  ];
  let starts: ProcessStartObservation[] | undefined = [{ imageName: "zoom.exe", pid: 1, startedAtMs: 5 }];
  const readProcessStarts = t.mock.fn(async (_pids: readonly number[]) => starts);
  const query = createWindowsProcessLivenessProbe({ listProcesses: async () => listed, readProcessStarts });
  const list = async (...names: string[]) =>
    (await query(new Set(names)))?.map(({ pid, startedAtMs }) => `${pid}@${startedAtMs}`);

  assert.deepEqual(await list("zoom.exe"), ["1@5"]);
  listed = [...listed, { imageName: "zoom.exe", pid: 3 }];
  assert.deepEqual(await list("zoom.exe"), ["1@5"]);
  assert.equal(readProcessStarts.mock.callCount(), 1);

  starts = undefined;
  assert.deepEqual(await list("zoom.exe", "teams.exe"), ["1@5", "2@0"]);
  assert.deepEqual(await list("teams.exe"), ["2@0"]);
  assert.equal(readProcessStarts.mock.callCount(), 2);
  t.mock.timers.tick(10 * MINUTE);
  starts = [{ imageName: "teams.exe", pid: 2, startedAtMs: 7 }];
  assert.deepEqual(await list("teams.exe"), ["2@7"]);

  listed = [...listed, { imageName: "zoom.exe", pid: 2 }];
  assert.equal(await list("zoom.exe", "teams.exe"), undefined);
});
