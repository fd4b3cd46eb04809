/*
 * Records clips with the real recorder page, pill and tray, and checks what reaches the service,
 * also when the disk, the page or a quit gets in the way. The start function wraps the capturing
 * harness with helpers that the tests share. A test opens the recorder, chooses a source, and
 * waits for encoded content before it stops or quits, since there is nothing to save earlier.
 * Faults such as a blocked spool folder or a save that never ends have to be set up before the
 * recording begins.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Application } from "./support/application.ts";
import { startCapturing } from "./support/media/capturing.ts";
import { createMenuDriver } from "./support/menus.ts";
import type { Page } from "./support/page.ts";

type Options = Parameters<typeof startCapturing>[0];
/**
 * Derived from what start returns, so a helper added there is available to functions such as
 * recordAndQuit without a second declaration.
 */
type Capturing = Awaited<ReturnType<typeof start>>;

async function start(options?: Options) {
  // The caller's options are spread last, so a test can replace the platform as well.
  const capturing = await startCapturing({ platform: "win32", ...options });
  const { application, automation, waitFor, playground, waitForPicker, waitForPill } = capturing;
  const [tray] = await automation.tray.list();

  // The harness's own members come first in the object, so page and tray below win over members of
  // the same name.
  return {
    ...capturing,
    page: playground.page,
    tray: createMenuDriver(application, { tray: tray!.id }),
    // Asks the service and not the application, so a clip counts once it has been uploaded to the
    // Larkspur workspace.
    listClips: () => application.service.clips.list("larkspur"),

    // Expects the clip panel to be open already. Enter in the picker accepts the source that is
    // selected there.
    async recordScreen(page: Page = playground.page): Promise<void> {
      await page.click(".clip-panel button", { text: "Screen" });
      await (await waitForPicker()).press("Enter");
    },
    // JSON.stringify turns the text into a quoted JavaScript literal, so quotation marks in it
    // cannot break the expression that runs in the page.
    waitForPanel: (text: string, page: Page = playground.page) =>
      page.waitFor(`document.querySelector(".clip-panel").innerText.includes(${JSON.stringify(text)})`),
    /** The first frames of a recording can take seconds to encode on a busy machine. */
    waitForContent: (page: Page = playground.page) =>
      page.waitFor(`document.querySelector(".clip-panel .danger:enabled") !== null`),
    /** Returns the pill's page once it shows this text. */
    async waitForLabel(label: RegExp): Promise<Page> {
      // The last text that was read is kept outside the check, and the description is a function.
      // A timeout can therefore report what the pill showed at the end.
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
  // While a clip is being recorded, the tray must not offer to start another one. The item has to
  // be enabled again after the clip is saved.
  await tray.waitForItem("recordClip", { enabled: false });
  await pill.click("#middle");
  await waitForLabel(/Paused/);
  // The pause is made in the pill, and the panel in the page has to follow it.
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
    await start({
      // On a busy machine, the page can take longer than 1.5 s to confirm that it has lost the capture.
      delays: ["8000:3000:armClipStopFallback", "1500:30000:requestStopActiveScreenShare"],
    });
  // Set before the recorder opens, so that the page already ignores the Stop that comes from the
  // pill.
  await playground.click("ignore-stop");
  await playground.click("record-clip");
  await recordScreen();
  const pill = await waitForLabel(/Recording clip/);
  await waitForContent();
  await pill.click("#stop");
  // The label shows that the request was made although the page does not react. The clip can then
  // be saved only because the capture is taken away from the page.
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
  // With no pill to click, the tray's item for stopping is the way to end this clip from outside
  // the page.
  await tray.pick("stopSharing");
  await waitForPanel("Your clip is saved");
  await tray.waitForItem("recordClip", { enabled: true });
  assert.equal(await readPill(), undefined);
  assert.equal(listClips()[0]!.source, "camera");
});

test("a clip that the disk cannot take goes on, and shows the camera where the bubble floats", async () => {
  const { application, page, playground, waitForPicker, waitForPanel, waitForContent } = await start();
  // Must come before the recording, because the first chunk already has to find the folder
  // unusable.
  blockSpool(application);
  await playground.click("record-clip");
  await page.click(".clip-panel button", { text: "Screen and camera" });
  await (await waitForPicker()).press("Enter");
  await waitForPanel("Recording");
  // Appears with the first chunk, which a busy machine can take long to encode.
  await waitForPanel("No copy is kept on this computer");
  await waitForContent();
  await page.click(".clip-panel button", { text: "Stop and save" });
  await page.click(".clip-panel a", { text: "Watch it in Meetings" });
  await page.waitFor(`document.querySelector(".clips video")?.readyState >= 2`);
  // Draws a frame scaled to 100 by 100, so the coordinates are percentages of the picture: (12,
  // 84) lies at the bottom left, where the bubble is expected, and (50, 50) is the centre. The
  // video is muted so that it may play without a user gesture, and the wait for a time above zero
  // makes sure that playback has begun. The pixel data is spread into plain arrays that can be
  // returned from the page.
  const [bubble, middle] = await page.evaluate<number[][]>(`(async () => {
    const video = document.querySelector(".clips video");
    video.muted = true;
    await video.play();
    await new Promise((resolve) => { video.ontimeupdate = () => video.currentTime > 0 && resolve(); });
    const context = new OffscreenCanvas(100, 100).getContext("2d");
    context.drawImage(video, 0, 0, 100, 100);
    return [[12, 84], [50, 50]].map(([x, y]) => [...context.getImageData(x, y, 1, 1).data]);
  })()`);
  // Green has to lead both other channels by more than 50, which tolerates the shifts of video
  // compression. [20, 200, 30] passes, as 200 is above 70 and 80, while white fails because its
  // channels are equal. The fourth value, alpha, is ignored.
  const isGreen = ([red, green, blue]: number[]) => green! > red! + 50 && green! > blue! + 50;
  assert.deepEqual([isGreen(bubble!), isGreen(middle!)], [true, false]);
});

/** Puts a file in place of the folder that clips are copied to. */
const blockSpool = ({ appData }: Application) => writeFileSync(join(appData, "profile", "clip-spool"), "");

/**
 * The recorder must be open when this is called. It returns after the dialog is answered and does
 * not wait for the exit, so a caller can still watch the shutdown.
 */
async function recordAndQuit({ automation, user, recordScreen, waitForContent }: Capturing): Promise<void> {
  await recordScreen();
  await waitForContent();
  await automation.application.quit();
  assert.equal(await user.answer("Discard and leave"), "Leave and lose the unsaved clip?");
}

test("a quit stops and saves a clip", async () => {
  const capturing = await start();
  await capturing.playground.click("record-clip");
  await recordAndQuit(capturing);
  await capturing.application.waitForExit();
  // The clip is saved even though the user chose to discard and leave.
  assert.equal(capturing.listClips().length, 1);
});

test("a quit does not wait for a clip that is never saved, and the next start offers it", async () => {
  const capturing = await start();
  const { application, playground, user } = capturing;
  await playground.click("save-for-ever");
  await playground.click("record-clip");
  await recordAndQuit(capturing);
  await application.waitForExit();
  // The log line proves that the application gave up on an upload that was still running, and did
  // not exit because the upload had ended.
  assert.match(application.output, /Quitting with a clip upload still in flight/);
  await application.restart();
  assert.equal(await user.answer("Discard"), "A clip recording wasn’t saved");
});

test("a quit ends the other pages, which may be in a call, before it waits for a clip", async () => {
  const capturing = await start();
  const { application, automation, playground, waitFor, waitForPanel } = capturing;
  const root = await application.page("index.html");
  // Visiting Tidewater and returning leaves two live pages: the recorder in front, and another one
  // behind it that the quit has to end.
  await root.click(".side-bar li:nth-child(2) .workspace-button");
  const other = await application.shownPage("Tidewater");
  await root.click(".side-bar li:nth-child(1) .workspace-button");
  await application.shownPage({ id: playground.page.id });
  // A clip without a copy on disk gets 15 seconds to be saved.
  blockSpool(application);
  await playground.click("save-for-ever");
  await playground.click("record-clip");
  await recordAndQuit(capturing);
  await waitFor("the other page to close", async () =>
    (await automation.pages.list()).every(({ id }) => id !== other.id),
  );
  // The recorder page must still be there and saving after the other page has gone. This proves
  // the order, and needs the wait for the clip to be long enough to be observed.
  await waitForPanel("Saving your clip");
});
