/*
 * Runs the simulated clipboard through Electron's interface: a full round trip of several items,
 * then writes that fail. Both tests use the one clipboard of this process, so each writes its own
 * content first.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ClipboardItem, clipboard } from "electron";
import { clipboardControls } from "./clipboard.ts";

test("saves and restores the clipboard, including custom types and bookmarks", async () => {
  const bookmark = { title: "Home", url: "https://palvix.test/" };
  await clipboard.write([
    new ClipboardItem({ "text/plain": "plain", "application/x-own": new Blob([Uint8Array.of(0, 255, 7)]) }),
    new ClipboardItem({ "electron application/bookmark": bookmark }),
  ]);
  // The items read must keep their content on their own, since the next write replaces what the
  // clipboard holds.
  const saved = await clipboard.read();
  await clipboard.writeText("for a moment");
  assert.equal(await clipboard.readText(), "for a moment");

  await clipboard.write(saved);
  const [first, second] = await clipboard.read();
  assert.equal(await clipboard.readText(), "plain");
  const bytes = await (await first!.getType("application/x-own")).arrayBuffer();
  // The bytes 0 and 255 would not survive a detour through text.
  assert.deepEqual(new Uint8Array(bytes), Uint8Array.of(0, 255, 7));
  assert.deepEqual(await second!.getType("electron application/bookmark"), bookmark);
  await assert.rejects(first!.getType("image/png"));
});

test("a failed write keeps the previous content", async (context) => {
  context.after(() => clipboardControls.setFailure(undefined));
  await clipboard.writeText("kept");
  // The item itself is created without an error; its rejected promise only surfaces when `write`
  // reads it.
  const broken = new ClipboardItem({ "text/plain": Promise.reject(new Error("No picture")) });
  await assert.rejects(clipboard.write([broken]), /No picture/);
  clipboardControls.setFailure("The clipboard is busy");
  await assert.rejects(clipboard.writeText("lost"), /busy/);
  clipboardControls.setFailure(undefined);
  // Neither the rejected item nor the busy clipboard may have touched the text.
  assert.equal(await clipboard.readText(), "kept");
});
