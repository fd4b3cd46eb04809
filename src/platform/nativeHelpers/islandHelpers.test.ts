import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { type Display, screen } from "electron";
import { registerLoggerSink } from "../../logging/logger.shared.ts";
import {
  type PanelBehavior,
  type ProbeBehavior,
  writeIslandHelpers,
} from "../../testing/nativePrograms/testIslandHelpers.ts";
import { IslandPanel } from "./islandPanel.ts";
import { createNotchFinder } from "./notchProbe.ts";

function installHelpers(t: TestContext, probe: ProbeBehavior, panel: PanelBehavior) {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-island-"));
  t.after(() => rmSync(folder, { recursive: true }));
  Object.defineProperty(process, "resourcesPath", { value: folder, configurable: true });
  return writeIslandHelpers(folder, probe, panel);
}

async function until(condition: () => unknown): Promise<void> {
  while (!condition()) await wait(10);
}

const bounds = { x: 0, y: 0, width: 1920, height: 1080 };
const workArea = { ...bounds, y: 37, height: 1043 };
const display = { id: 1, bounds, workArea, scaleFactor: 2, internal: true };

test("finds the notch with the probe, and guesses it if the probe fails", async (t) => {
  let displays = [display] as Display[];
  t.mock.method(screen, "getAllDisplays", () => displays);
  for (const [probe, expected] of [
    ["ok", { notch: { width: 200, height: 38 }, centerX: 960 }],
    ["no notch", null],
    ...(["nonsense", "flood", "hang", "fail", "missing"] as const).map(
      (name) => [name, { notch: { width: 185, height: 37 }, centerX: 960 }] as const,
    ),
  ] as const) {
    installHelpers(t, probe, "missing");
    const finder = createNotchFinder();
    assert.equal(finder.findNotchedDisplay(), undefined);
    await new Promise<void>((resolve) => finder.onNotchProbeSettled(resolve));
    const found = finder.findNotchedDisplay();
    assert.deepEqual(found && { notch: found.notch, centerX: found.centerX }, expected, probe);

    // Another layout needs another probe.
    displays = [{ ...display, scaleFactor: displays[0]!.scaleFactor + 1 }] as Display[];
    assert.equal(finder.findNotchedDisplay(), undefined);
  }
});

test("only a built-in display with a high menu bar is taken to have a notch", async (t) => {
  const external = { ...display, internal: false };
  const low = { ...display, workArea: { ...bounds, y: 25 } };
  t.mock.method(screen, "getAllDisplays", () => [external, low] as Display[]);
  installHelpers(t, "fail", "missing");
  const finder = createNotchFinder();
  finder.findNotchedDisplay();
  await new Promise<void>((resolve) => finder.onNotchProbeSettled(resolve));
  assert.equal(finder.findNotchedDisplay(), null);
});

test("sends the panel its latest frame once it is ready, and nothing twice", async (t) => {
  const { readPanelCommands, click } = installHelpers(t, "missing", "ok");
  const presses: unknown[] = [];
  const panel = new IslandPanel({ onPress: (press) => presses.push(press), onReadyChange() {} });
  panel.show({ x: 1, y: 2, width: 3, height: 4 });
  panel.show({ x: 5, y: 6, width: 7, height: 8 });
  await until(() => panel.isReady);
  panel.show({ x: 5, y: 6, width: 7, height: 8 });
  panel.hide();
  panel.hide();
  click(10, 20);
  await until(() => presses.length === 2);
  panel.dispose();
  assert.equal(panel.isReady, false);
  await until(() => readPanelCommands().at(-1) === "quit");
  assert.deepEqual(readPanelCommands(), ["frame 5 6 7 8", "hide", "quit"]);
  assert.deepEqual(presses, [
    { kind: "down", x: 10, y: 20 },
    { kind: "up", x: 10, y: 20 },
  ]);
});

test("starts a panel that exits again, three times", async (t) => {
  const { readPanelCommands } = installHelpers(t, "missing", "exits");
  const warnings: unknown[] = [];
  const onLog = (_level: string, scope: string, [message]: readonly unknown[]) => {
    if (scope === "call-island/panel") warnings.push(message);
  };
  t.after(registerLoggerSink({ onLog }));
  const panel = new IslandPanel({ onPress() {}, onReadyChange() {} });
  await until(() => warnings.length > 0);
  assert.deepEqual(warnings, ["Island panel helper kept exiting; the island takes the mouse itself"]);
  assert.equal(readPanelCommands().length, 4);
  panel.dispose();
});
