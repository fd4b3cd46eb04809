/*
 * Checks how persisted settings are declared, normalized, seeded and subscribed to, and how
 * dismissed meetings and muted applications are kept. The tests run against the real shared store
 * and lock list, so the hook after each test has to undo what that test changed. A table of
 * offered and expected values drives the normalization test through the same function that filters
 * saved settings. The remaining tests call the setters and read the results back from the atoms.
 */
import assert from "node:assert/strict";
import { afterEach, mock, test } from "node:test";
import { PERSISTED_ATOM_KEYS } from "../../store/atomKeys.shared.ts";
import { lockRendererAtomWritesToPolicy } from "../../store/atomSync.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import * as meetings from "./externalMeetingSettings.shared.ts";
import { persistedAtoms } from "./persistedAtom.shared.ts";
import * as settings from "./settings.shared.ts";

/**
 * Taken while the module loads, before a test has written to an atom, because the function reads
 * current values rather than declared defaults.
 */
const defaults = settings.getPersistedAtomValues();

afterEach(() => {
  lockRendererAtomWritesToPolicy([]);
  settings.seedPersistedAtoms(defaults);
});

// Both key lists are sorted because the registry's order follows the order in which the setting
// modules are loaded.
test("declares an atom with a valid default for every key in PERSISTED_ATOM_KEYS", () => {
  assert.deepEqual([...persistedAtoms.keys()].sort(), [...PERSISTED_ATOM_KEYS].sort());
  // A default that its own normalizer altered would make settingsContainMalformedState report a
  // saved state as malformed merely for holding that default.
  const { changedValue, rejectedInvalidValue } = settings.normalizePersistedAtomValues(defaults);
  assert.deepEqual([changedValue, rejectedInvalidValue], [false, false]);
});

/**
 * Normalizers return undefined to refuse a value, which leaves null free to be an expected stored
 * value, as for updateReminderDeadline.
 */
const REFUSED = undefined;
/**
 * Builds an object with numbered keys, to go past the entry limits. Of 300 zoom levels the first
 * 256, s0 to s255, are kept, whereas 257 protocols are refused as a whole.
 */
const repeat = (count: number, entry: (index: number) => [string, unknown]) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => entry(index)));
const bounds = { width: 800, height: 600 };
const windowState = settings.DEFAULT_ROOT_WINDOW_STATE;

/**
 * Some settings drop only their bad entries, others are refused outright. In the first zoom row
 * 2.5 becomes 3, -2.5 becomes -2 because Math.round rounds halves upwards, and 12 is clamped to 9,
 * while NaN, the string and the empty key disappear. Among the pill positions 100_000.4 is dropped
 * although it would round to 100_000, so the range is checked before rounding. The strict
 * comparison tells -0 from 0, so the -0.4 row also proves that no -0 is stored.
 */
const cases: readonly (readonly [key: string, offered: unknown, stored: unknown])[] = [
  ["isSideBarEnabled", "true", REFUSED],
  ["currentView", { url: "a", extra: 1 }, { url: "a" }],
  ["currentView", { url: "" }, REFUSED],
  ["currentView", { url: "x".repeat(8193) }, REFUSED],
  ["lastSelectedServerUrl", "", ""],
  ["workspaceZoomLevels", { a: 2.5, b: -2.5, c: 12, d: Number.NaN, e: "1", "": 1 }, { a: 3, b: -2, c: 9 }],
  ["workspaceZoomLevels", repeat(300, (index) => [`s${index}`, 1]), repeat(256, (index) => [`s${index}`, 1])],
  ["workspaceZoomLevels", [1], REFUSED],
  ["externalProtocols", { "zoommtg:": true, "x:": 1 }, REFUSED],
  ["externalProtocols", repeat(257, (index) => [`s${index}:`, true]), REFUSED],
  ["externalMeetingMutedApps", [" Zoom ", "Zoom", "", "Around"], ["Around", "Zoom"]],
  ["externalMeetingMutedApps", Array(257).fill("a"), REFUSED],
  [
    "externalMeetingMicDevice",
    { deviceId: "1", label: "Mic", groupId: "x" },
    { deviceId: "1", label: "Mic" },
  ],
  [
    "externalMeetingDismissedSources",
    { a: { sessionStartedAt: 1, dismissedAt: 2, x: 3 }, b: {} },
    { a: { sessionStartedAt: 1, dismissedAt: 2 } },
  ],
  ["rootWindowState", { bounds: { width: 0, height: 1 } }, REFUSED],
  ["rootWindowState", { bounds: { width: 100_001, height: 1 } }, REFUSED],
  [
    "rootWindowState",
    { focused: false, fullscreen: "yes", maximized: true, bounds: { ...bounds, x: "1", y: 2 } },
    { ...windowState, maximized: true, bounds: { ...bounds, y: 2 } },
  ],
  [
    "capturePillPositions",
    {
      "-1": { x: 99_999.5, y: 0 },
      "1.5": { x: 1, y: 1 },
      "2": { x: 100_000.4, y: 1 },
      "3": { x: -0.4, y: 1 },
      [`${"1".repeat(33)}`]: { x: 1, y: 1 },
    },
    { "-1": { x: 100_000, y: 0 }, "3": { x: 0, y: 1 } },
  ],
  ["skippedUpdateVersion", "", ""],
  ["stagedUpdateVersion", "", REFUSED],
  ["updateReminderDeadline", -1, REFUSED],
  ["updateReminderDeadline", 1.5, REFUSED],
  ["updateReminderDeadline", null, null],
  ["updateChannel", "beta", REFUSED],
  ["workspaceLifecycle", "eager", REFUSED],
  ["workspaceLifecycle", null, null],
];

test("normalizes stored values and drops invalid ones", () => {
  for (const [key, offered, stored] of cases) {
    // The extra key must survive in both outcomes, which shows that a refusal removes nothing but
    // the refused setting.
    const result = settings.normalizePersistedAtomValues({ [key]: offered, unknown: 1 });
    const expected = stored === REFUSED ? { unknown: 1 } : { [key]: stored, unknown: 1 };
    assert.deepEqual(result.values, expected, `${key} of ${JSON.stringify(offered)?.slice(0, 80)}`);
    assert.equal(result.rejectedInvalidValue, stored === REFUSED, key);
  }
});

test("seedPersistedAtoms bypasses locks and reports invalid values, while setters do neither", () => {
  const callback = mock.fn();
  const undo = settings.subscribePersistedAtoms(callback);
  lockRendererAtomWritesToPolicy(["isMenuBarEnabled"]);
  // None of these three calls may notify: the first setting is locked, the second already has that
  // value, and the third is given a number.
  settings.setIsMenuBarEnabled(false);
  settings.setIsSideBarEnabled(true);
  settings.setIsSideBarEnabled(1 as unknown as boolean);
  assert.equal(callback.mock.callCount(), 0);
  assert.equal(settings.seedPersistedAtoms({ isMenuBarEnabled: false }), false);
  // The invalid menu bar value is refused, but the side bar is still seeded. That change is the
  // second notification; the first came from the seed above, which got past the lock.
  assert.equal(settings.seedPersistedAtoms({ isMenuBarEnabled: 1, isSideBarEnabled: false }), true);
  assert.equal(callback.mock.callCount(), 2);
  undo();
  settings.setIsSideBarEnabled(true);
  assert.equal(callback.mock.callCount(), 2);
  const { isMenuBarEnabled, isSideBarEnabled } = settings.getPersistedAtomValues();
  assert.deepEqual([isMenuBarEnabled, isSideBarEnabled], [false, true]);
});

test("suppresses a dismissed meeting for four hours, but not a later session of the same source", () => {
  // The clock moves by 1 ms per dismissal, so the 33 dismissals get distinct times from 1000 to
  // 1032 and the oldest, source 0, is the one that gives way.
  mock.timers.enable({ apis: ["Date"], now: 1000 });
  for (let source = 0; source < 33; source += 1) {
    meetings.recordDismissedExternalMeetingSource(`source ${source}`, 500);
    mock.timers.tick(1);
  }
  const kept = Object.keys(desktopStore.get(meetings.dismissedExternalMeetingSourcesAtom));
  assert.equal(kept.length, 32);
  assert.equal(kept.includes("source 0"), false);
  const isDismissed = (startedAt: number) =>
    meetings.isExternalMeetingSourceDismissed("source 32", startedAt);
  // The dismissal was recorded for a session started at 500. Starts up to 500 count as dismissed;
  // 501 is a new session.
  assert.deepEqual([isDismissed(500), isDismissed(0), isDismissed(501)], [true, true, false]);
  // Plain objects inherit a property of this name, so a lookup that ignored ownership would find
  // something.
  assert.equal(meetings.isExternalMeetingSourceDismissed("constructor", 0), false);
  // The loop left the clock at 1033, and source 32 was dismissed at 1032. This tick therefore
  // lands exactly four hours after the dismissal, when it no longer applies.
  mock.timers.tick(4 * 3_600_000 - 1);
  assert.equal(isDismissed(500), false);
  mock.timers.reset();
});

test("mutes applications by trimmed name", () => {
  meetings.addExternalMeetingMutedApp(" Zoom");
  // Too long to be accepted, so the list below holds only the trimmed name.
  meetings.addExternalMeetingMutedApp("x".repeat(513));
  const muted = () => desktopStore.get(meetings.externalMeetingMutedAppsAtom);
  assert.deepEqual(muted(), ["Zoom"]);
  assert.equal(meetings.isExternalMeetingAppMuted(muted(), "Zoom "), true);
  meetings.removeExternalMeetingMutedApp("Zoom ");
  assert.deepEqual(muted(), []);
});
