/*
 * Checks that a viewer that is slow to draw still ends up with the page's final state. The
 * fixture's view changes colour on successive animation frames while the viewer's callback is held
 * back by a promise.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { startApplication } from "../../tests/support/application.ts";
import { decodePng } from "../shell/images/png.ts";

const appPath = fileURLToPath(new URL("fixture", import.meta.url));

test("shows the last state of a page that changes faster than its pictures are drawn", async () => {
  await using application = await startApplication({ appPath });
  const view = await application.shownPage("view.html");
  const colors: string[] = [];
  let drawing: PromiseWithResolvers<void> | undefined;
  await application.automation.screen.watch({
    showDesktop() {},
    async showPicture(_window, page, picture) {
      if (page === view.id) colors.push(decodePng(Buffer.from(picture)).pixels.subarray(0, 3).join());
      await drawing?.promise;
    },
  });

  // Blocks drawing only from here on, because `watch` resolves after the first complete draw and
  // would otherwise never return.
  drawing = Promise.withResolvers();
  await view.evaluate(`(async () => {
      for (let step = 0; step <= 30; step += 1) {
        document.body.style.background = "rgb(0, " + step + ", 0)";
        await new Promise(requestAnimationFrame);
      }
    })()`);
  assert.notEqual(colors.at(-1), "0,30,0");
  // Lets the held frame be acknowledged. Once idle, the screencast is restarted and delivers the
  // colour of step 30.
  drawing.resolve();
  await application.waitFor("the last state", () => colors.at(-1) === "0,30,0", { within: 5000 });
});
