import assert from "node:assert/strict";
import { test } from "node:test";
import { startCapturing } from "./support/capturing.ts";
import { createMenuDriver } from "./support/menus.ts";
import type { Page } from "./support/page.ts";

type Options = Parameters<typeof startCapturing>[0];

async function start(options?: Options) {
  const capturing = await startCapturing({ platform: "win32", ...options });
  const { application, automation, waitFor, playground, waitForPicker, waitForPill } = capturing;
  const [tray] = await automation.tray.list();

  return {
    ...capturing,
    page: playground.page,
    tray: createMenuDriver(application, { tray: tray!.id }),
    listClips: () => application.service.clips.list("larkspur"),

    async recordScreen(page: Page = playground.page): Promise<void> {
      await page.click(".clip-panel button", { text: "Screen" });
      await (await waitForPicker()).press("Enter");
    },
    waitForPanel: (text: string, page: Page = playground.page) =>
      page.waitFor(`document.querySelector(".clip-panel").innerText.includes(${JSON.stringify(text)})`),
    /** The first frames of a recording can take seconds to encode on a busy machine. */
    waitForContent: (page: Page = playground.page) =>
      page.waitFor(`document.querySelector(".clip-panel .danger:enabled") !== null`),
    /** Returns the pill's page once it shows this text. */
    async waitForLabel(label: RegExp): Promise<Page> {
      const { pill } = await waitForPill();
      let shown = "";
      await waitFor(
        () => `the pill to show ${label}, not "${shown}"`,
        async () => {
          shown = await pill.text();
          return label.test(shown);
        },
      );
      return pill;
    },
  };
}

test("the user opens the recorder in the tray, and pauses, resumes and saves the clip in the pill", async () => {
  const { tray, recordScreen, waitForPanel, waitForLabel, waitForContent, waitForPillToGo, listClips } =
    await start();
  await tray.pick("recordClip");
  await recordScreen();
  const pill = await waitForLabel(/Recording clip/);
  await tray.waitForItem("recordClip", { enabled: false });
  await pill.click("#middle");
  await waitForLabel(/Paused/);
  await waitForPanel("Paused");
  await pill.click("#middle");
  await waitForLabel(/Recording clip/);
  await waitForContent();
  await pill.click("#stop");
  await waitForPanel("Your clip is saved");
  await waitForPillToGo();
  await tray.waitForItem("recordClip", { enabled: true });
  assert.equal(listClips().length, 1);
});

test("a recorder that ignores Stop loses the capture, and saves the clip", async () => {
  const { playground, recordScreen, waitForPanel, waitForLabel, waitForContent, waitForPillToGo, listClips } =
    await start({ delays: ["8000:3000"] });
  await playground.click("ignore-stop");
  await playground.click("record-clip");
  await recordScreen();
  const pill = await waitForLabel(/Recording clip/);
  await waitForContent();
  await pill.click("#stop");
  await waitForLabel(/Stopping…/);
  await waitForPanel("Your clip is saved");
  await waitForPillToGo();
  assert.equal(listClips().length, 1);
});

test("a clip of the camera alone has no pill, and is stopped in the tray", async () => {
  const { page, playground, tray, readPill, waitForPanel, waitForContent, listClips } = await start();
  await playground.click("record-clip");
  await page.click(".clip-panel button", { text: "Camera only" });
  await tray.waitForItem("recordClip", { label: "Recording a Clip…" });
  await waitForContent();
  await tray.pick("stopSharing");
  await waitForPanel("Your clip is saved");
  await tray.waitForItem("recordClip", { enabled: true });
  assert.equal(await readPill(), undefined);
  assert.equal(listClips()[0]!.source, "camera");
});
