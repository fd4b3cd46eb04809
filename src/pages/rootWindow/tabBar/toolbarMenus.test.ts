/*
 * Checks the microphone and computer-control menus against a simulated main process. Each case
 * first calls `simulate`, which replaces the global platform and IPC objects, then builds a menu
 * and compares its items as short strings. The cases share the request list, the globals and the
 * desktop store, so their order matters where one relies on what an earlier step saved.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setUpTranslator } from "../../../i18n/translate.shared.ts";
import {
  externalMeetingMicDeviceAtom,
  setExternalMeetingMicDevice,
} from "../../../state/settings/externalMeetingSettings.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import type { ChromeBarMenuItem } from "../popupMenu.ts";
import { getComputerControlItems, handleComputerControlChoice } from "./computerControlMenu.ts";
import { buildMicrophoneMenu } from "./microphoneMenu.ts";

setUpTranslator();

const requests: string[] = [];

/** Simulates the main process's answers by the last part of each channel's name. */
function simulate(platform: string, version: string, answers: Record<string, unknown>): void {
  // Emptied in place, so that the list holds just the requests since the latest `simulate`.
  requests.length = 0;
  Object.assign(globalThis, {
    desktopProcess: { platform, mas: false, env: { ZORBEL_SYSTEM_VERSION: version } },
    desktopIpc: {
      async invoke(channel: string, ...values: unknown[]) {
        requests.push([channel, ...values].map((value) => JSON.stringify(value)).join(" "));
        // Drops everything up to the last slash: "computer-control/set-enabled" looks up
        // "set-enabled". A channel without an answer resolves to undefined and does not reject.
        return answers[channel.replace(/.*\//, "")];
      },
    },
  });
}

/** Describes items by their label, with " ✓" if checked and in parentheses if disabled. */
const describe = (items: readonly ChromeBarMenuItem[]) =>
  items.map((item) => {
    if (item.type === "separator") return "-";
    if (item.type === "header") return `# ${item.label}`;
    const label = item.checked ? `${item.label} ✓` : item.label;
    return item.enabled === false ? `(${label})` : label;
  });

test("the microphone menu marks the saved device, also under a new id, and says what it lacks", async () => {
  const studio = { deviceId: "1", label: "Studio" };
  // Two devices share the label "Webcam", so that a label alone cannot tell which one was saved.
  const devices = [studio, { deviceId: "2", label: "Webcam" }, { deviceId: "3", label: "Webcam" }];
  const list = ["-", "Studio", "Webcam", "Webcam"];
  const missing = "(Webcam — not connected, using system default ✓)";
  // With the saved id "9", which no device has, "Studio" is still found by its unique label.
  // "Webcam" fits two devices, so neither is checked and a disabled entry is added at the end.
  for (const [platform, access, saved, expected] of [
    ["darwin", "granted", null, ["System Default ✓", ...list]],
    ["darwin", "granted", { deviceId: "default", label: "Studio" }, ["System Default ✓", ...list]],
    [
      "darwin",
      "granted",
      { deviceId: "9", label: "Studio" },
      ["System Default", "-", "Studio ✓", ...list.slice(2)],
    ],
    ["darwin", "granted", { deviceId: "9", label: "Webcam" }, ["System Default", ...list, "-", missing]],
    ["win32", "denied", null, ["System Default ✓", "-", "Open Microphone Privacy Settings…", ...list]],
    [
      "darwin",
      "not-determined",
      null,
      ["System Default ✓", "-", "(Choose Transcribe to allow microphone access)", ...list],
    ],
    ["win32", "not-determined", null, ["System Default ✓", ...list]],
  ] as const) {
    simulate(platform, "", { "microphone-access-status": access, "list-microphones": devices });
    setExternalMeetingMicDevice(saved);
    assert.deepEqual(describe((await buildMicrophoneMenu()).items), ["# Microphone", ...expected]);
  }

  // Uses the answers of the last case above. The order counts: "mic:1" saves Studio, the unknown
  // "mic:9" must leave it saved, and "mic-default" clears it.
  const { choose } = await buildMicrophoneMenu();
  for (const [id, saved] of [
    ["mic:1", studio],
    ["mic:9", studio],
    ["mic-default", null],
  ] as const) {
    await choose(id);
    assert.deepEqual(desktopStore.get(externalMeetingMicDeviceAtom), saved);
  }
});

test("the computer-control items name the missing permissions, and report a refused change", async () => {
  const off = { platformSupported: true, enabled: false, accessibilityTrusted: false };
  // Accessibility stays false from `off`, so the macOS cases built on this expect a missing
  // permission.
  const on = { ...off, enabled: true, screenRecordingGranted: true };
  const mac = ["-", "# Computer Control", "Allow Zorbel AI to Control This Mac"];
  const allowed = [...mac.slice(0, 2), `${mac[2]} ✓`];
  const hint = "(⌃⌥Esc stops Zorbel AI at any time)";
  // The version decides the permission's name: 26.1 expects "Accessibility", 27.0 "Device Control
  // and Data Access". An unsupported platform still gets the items while the setting is on
  // (win32), but none when it is off (linux).
  for (const [platform, version, status, expected] of [
    ["darwin", "26.1", off, mac],
    ["darwin", "26.1", on, [...allowed, "(Accessibility not allowed)", "Grant Permissions…", hint]],
    [
      "darwin",
      "27.0",
      { ...on, screenRecordingGranted: false, active: true },
      [
        ...allowed,
        "(Device Control and Data Access not allowed)",
        "(Screen recording not allowed)",
        ...["Grant Permissions…", "Stop Zorbel AI", hint],
      ],
    ],
    [
      "win32",
      "10.0.22621",
      { platformSupported: false, enabled: true },
      [
        ...["-", "# Computer Control", "Allow Zorbel AI to Control This Computer ✓"],
        "(Ctrl+Alt+Esc stops Zorbel AI at any time)",
      ],
    ],
    ["linux", "6.1", { ...off, platformSupported: false }, []],
  ] as const) {
    simulate(platform, version, { "get-status": status });
    assert.deepEqual(describe(await getComputerControlItems()), expected);
  }

  simulate("darwin", "26.1", { "set-enabled": { success: false } });
  // False tells the caller that the id is not one of this menu's, while ids with the
  // "computer-control:" prefix count as handled, even if the change is refused.
  assert.equal(await handleComputerControlChoice("about"), false);
  for (const command of ["status:safety", "grant"]) {
    assert.equal(await handleComputerControlChoice(`computer-control:${command}`), true);
  }
  // The requests are compared as JSON text, so the title must stay before the message.
  const feedback = { title: "Computer Control", message: "Computer control could not be updated." };
  assert.deepEqual(requests, [
    `"computer-control/set-enabled" true`,
    `"chrome-bar/show-error" ${JSON.stringify(feedback)}`,
  ]);
});
