import assert from "node:assert/strict";
import { test } from "node:test";
import { connectApplication } from "../applicationHooks.ts";
import { openPage } from "../fixture.ts";
import { pageControl } from "../pages/webContents.ts";

const DOCUMENT = `data:text/html,<input autofocus value=text><script>
  addEventListener("keydown", (event) => event.key === "k" && event.preventDefault());
  addEventListener("wheel", (event) => event.deltaY > 0 && event.preventDefault(), { passive: false });
</script>`;

test("the menu gets only the keys, and 'zoom-changed' only the wheel turns, that the page leaves", async () => {
  const left: string[] = [];
  connectApplication({
    hasAccelerator: () => true,
    pressAccelerator: (_contents, { key }) => left.push(key) > 0,
  });
  const page = openPage();
  page.on("zoom-changed", (_event, direction) => left.push(direction));
  await page.loadURL(DOCUMENT);
  await page.executeJavaScript(
    `document.querySelector("input").select(), new Promise(requestAnimationFrame)`,
  );
  const control = pageControl(page);
  for (const key of ["k", "x", "j"]) await control.input({ type: "keyDown", key, modifiers: ["control"] });
  for (const deltaY of [100, -100])
    await control.input({ type: "wheel", x: 200, y: 200, deltaY, modifiers: ["control"] });
  assert.deepEqual(left, ["j", "in"]);
  page.close();
});
