import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTask } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { controls } from "../../../runtime/shell/controls.ts";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import { showDownloadResult } from "./downloadNotifications.ts";

await setUpTranslator();
setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

test("a click on the notification shows the file", (t) => {
  const { platform } = process;
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));
  const paths = ["linux", "darwin", "win32"].map((value) => {
    Object.defineProperty(process, "platform", { value });
    const path = `/tmp/${value}.pdf`;
    showDownloadResult(`${value}.pdf`, "completed", path);
    controls.notifications.click(controls.notifications.list()[0]!.id);
    return path;
  });
  assert.deepEqual(controls.systemShell.readRevealedPaths(), paths);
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
  while (readNames().length > 10 && Date.now() < deadline) {
    await nextTask();
    collectGarbage();
  }
  assert.deepEqual(readNames(), names.slice(2));
});
