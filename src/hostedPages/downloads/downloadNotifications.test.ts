/*
 * Tests download notifications for the click that reveals the file, and for how many of them stay
 * in memory. The second test depends on real garbage collection, which it forces through a V8
 * flag.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTask } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { controls } from "../../../runtime/shell/controls.ts";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import { showDownloadResult } from "./downloadNotifications.ts";

// `showDownloadResult` translates its title, so the translator must be ready before the first
// test.
await setUpTranslator();
setFlagsFromString("--expose-gc");
/**
 * The flag affects only contexts created after it was set, so `gc` is fetched from a new one.
 */
const collectGarbage: () => void = runInNewContext("gc");

test("a click on the notification shows the file", async (t) => {
  const { platform } = process;
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));
  const path = fileURLToPath(import.meta.url);
  for (const [index, value] of ["linux", "darwin", "win32"].entries()) {
    Object.defineProperty(process, "platform", { value });
    showDownloadResult(`${value}.pdf`, "completed", path);
    controls.notifications.click(controls.notifications.list()[0]!.id);
    const deadline = Date.now() + 5000;
    // The click starts asynchronous work, so this polls for the next path. The list grows across
    // the platforms: one entry after the first, three after the last.
    while (controls.systemShell.readRevealedPaths().length === index && Date.now() < deadline)
      await nextTask();
    assert.deepEqual(controls.systemShell.readRevealedPaths(), Array(index + 1).fill(path), value);
  }
});

test("on macOS, the last ten results stay in Notification Center, failures too", async (t) => {
  const { platform } = process;
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));
  // `mock.property` records a stack for each access, which would keep the notifications in memory.
  Object.defineProperty(process, "platform", { value: "darwin" });
  const names = Array.from({ length: 12 }, (_, index) => `${index}.pdf`);
  for (const name of names) showDownloadResult(name, "interrupted");
  const readNames = () => controls.notifications.list().map(({ body }) => body);
  const deadline = Date.now() + 15_000;
  // Collection does not free everything at a fixed moment, hence the repeated attempts up to a
  // deadline. Of 0.pdf to 11.pdf, the two oldest must go.
  while (readNames().length > 10 && Date.now() < deadline) {
    await nextTask();
    collectGarbage();
  }
  assert.deepEqual(readNames(), names.slice(2));
});
