/*
 * Drives real pages through `pageControl(...).input`. The first test records what reaches the menu
 * and "zoom-changed" after the page has had its turn. The second closes a page from within its own
 * input handler and expects the input call to resolve all the same.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { connectApplication } from "../applicationHooks.ts";
import { openPage, waitFor } from "../fixture.ts";
import type { PageInput } from "../pages/pageHost.ts";
import { pageControl } from "../pages/webContents.ts";

/**
 * The page cancels the key "k" and downward wheel turns. `passive: false` is needed, since
 * Chromium otherwise ignores `preventDefault` in wheel listeners on the window.
 */
const DOCUMENT = `data:text/html,<input autofocus value=text><script>
  addEventListener("keydown", (event) => event.key === "k" && event.preventDefault());
  addEventListener("wheel", (event) => event.deltaY > 0 && event.preventDefault(), { passive: false });
</script>`;

test("the menu gets only the keys, and 'zoom-changed' only the wheel turns, that the page leaves", async () => {
  const left: string[] = [];
  // Each key counts as an accelerator, so only the page's reaction decides what lands in `left`.
  connectApplication({
    hasAccelerator: () => true,
    pressAccelerator: (_contents, { key }) => left.push(key) > 0,
  });
  const page = openPage();
  page.on("zoom-changed", (_event, direction) => left.push(direction));
  await page.loadURL(DOCUMENT);
  // Selected text gives control+x something to cut, so the field itself consumes that key without
  // any script.
  await page.executeJavaScript(
    `document.querySelector("input").select(), new Promise(requestAnimationFrame)`,
  );
  const control = pageControl(page);
  for (const key of ["k", "x", "j"]) await control.input({ type: "keyDown", key, modifiers: ["control"] });
  for (const deltaY of [100, -100])
    await control.input({ type: "wheel", x: 200, y: 200, deltaY, modifiers: ["control"] });
  // "k" was cancelled by the script and "x" used by the field, which leaves "j". Of the wheel
  // turns, 100 was cancelled and -100 zooms in.
  assert.deepEqual(left, ["j", "in"]);
  page.close();
});

test("input that closes its page has arrived, even if the page is too busy to answer", async () => {
  const presses: readonly PageInput[][] = [
    [
      { type: "mouseDown", x: 50, y: 50 },
      { type: "mouseUp", x: 50, y: 50 },
    ],
    [
      { type: "keyDown", key: "a" },
      { type: "keyUp", key: "a" },
    ],
  ];
  for (const press of presses) {
    const page = openPage();
    const control = pageControl(page);
    // Subscribed before any input is sent, so the event cannot be missed.
    const closed = waitFor(page, "destroyed");
    // The page logs and then spins for a second, so it is closed while its handler still keeps the
    // input unanswered.
    page.on("console-message", () => page.close());
    await page.loadURL(`data:text/html,<script>
      for (const type of ["mouseup", "keyup"]) addEventListener(type, () => {
        console.log("close this page");
        for (const end = Date.now() + 1000; Date.now() < end; );
      });
    </script>`);
    // Chromium drops input until it has painted the document.
    await page.executeJavaScript(
      "new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted)))",
    );
    // While the page is open, a protocol error must still reach the caller.
    await assert.rejects(control.input({ type: "mouseMove", x: NaN, y: NaN }), /Invalid parameters/);
    for (const event of press) await control.input(event);
    await closed;
  }
});
