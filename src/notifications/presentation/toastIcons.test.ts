/*
 * Runs `ToastIconStore` against real folders to check which icon files survive the limit, a new
 * run and a sign-out. Images are stubs whose PNG bytes are the given text, so equal text means the
 * same file name.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { NativeImage } from "electron";
import { useNewProfile } from "../../testing/testLaunch.ts";
import { ToastIconStore } from "./toastIcons.ts";

const image = (content: string) =>
  ({ isEmpty: () => false, toPNG: () => Buffer.from(content) }) as unknown as NativeImage;
const always = () => true;

test("keeps the 128 icons that were last used, also across runs", async (t) => {
  const folder = join(useNewProfile(t), "Icons");
  const store = new ToastIconStore(() => folder);
  const files: string[] = [];
  for (let count = 0; count < 128; count += 1) {
    files.push((await store.saveToastIcon(image(`${count}`), always))!);
    // Sets distinct modification times, since a later run orders the files by them: "0" is the
    // oldest, "127" the newest.
    utimesSync(files[count]!, count, count);
  }
  const laterRun = new ToastIconStore(() => folder);
  // Saving "0" again makes it the most recent, so "another" then displaces "1" instead.
  assert.equal(await laterRun.saveToastIcon(image("0"), always), files[0]);
  await laterRun.saveToastIcon(image("another"), always);
  assert.deepEqual(
    [readdirSync(folder).length, existsSync(files[0]!), existsSync(files[1]!)],
    [128, true, false],
  );
});

test("a sign-out removes all icons, and those of notifications admitted before it", async (t) => {
  const folder = join(useNewProfile(t), "Icons");
  const store = new ToastIconStore(() => folder);
  const isCurrent = store.captureToastIconLifetime();
  await store.saveToastIcon(image("1"), isCurrent);
  // Not awaited on purpose: the lifetime changes at once and the removal is queued, so the next
  // save must be refused although its check was captured earlier.
  void store.clearToastIcons();
  assert.equal(await store.saveToastIcon(image("2"), isCurrent), undefined);
  assert.equal(existsSync(folder), false);
  assert.ok(await store.saveToastIcon(image("3"), store.captureToastIconLifetime()));
});
