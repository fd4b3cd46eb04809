import assert from "node:assert/strict";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { startApplication } from "../../tests/support/application.ts";
import { findAddress } from "./runningApplications.ts";

const appPath = fileURLToPath(new URL("fixture", import.meta.url));

test("the screen page shows the windows and forwards mouse and keyboard input", async () => {
  await using application = await startApplication({ appPath });
  const view = await application.page("view.html");
  await application.waitFor(
    "the window",
    async () => (await application.automation.windows.list())[0]?.focused,
  );

  await using browser = await startApplication({ appPath, arguments: [findAddress(application.output)!] });
  const screen = await browser.page("Fixture");
  await screen.click("[aria-label=View]");
  await view.waitFor("document.title.startsWith('Touched')");
  await screen.type("ab");
  await view.waitFor("document.title === 'Touched:ab'");

  await screen.click("button", { text: "File" });
  await screen.click("[role=menuitem]", { text: /^Quit/ });
  await screen.click("[role=alertdialog] button", { text: "Stay" });
  await application.waitForOutput(/Answered 1/);

  await screen.click("[aria-label=Close]");
  await screen.click("[role=alertdialog] button", { text: "Quit" });
  assert.equal((await application.waitForExit()).code, 3);
  await screen.waitFor("document.body.innerText.includes('The application has exited')");
});
