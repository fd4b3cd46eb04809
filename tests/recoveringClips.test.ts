import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/** Enough for the video's header and some frames. */
const PLAYABLE_BYTES = 30_000;

async function start() {
  const application = await startSignedIn();
  const { appData, service, waitFor } = application;
  const folder = join(appData, "profile", "clip-spool");
  const listVideos = () =>
    (existsSync(folder) ? readdirSync(folder) : []).filter((name) => name.endsWith(".webm"));

  return {
    application,
    answer: createUser(application).answer,
    listUploads: () => service.clips.list("larkspur"),

    /** Records the camera. Returns the page, and what is on disk of the clip once that can be played. */
    async recordClip() {
      const earlier = listVideos();
      const playground = await openPlayground(application);
      await playground.click("record-clip");
      await playground.page.click(".clip-panel button", { text: "Camera only" });
      const saved = await waitFor("the clip's video", () => {
        const name = listVideos().find((video) => !earlier.includes(video));
        const video = name && readFileSync(join(folder, name));
        return video && video.length >= PLAYABLE_BYTES && video;
      });
      return { page: playground.page, saved };
    },

    async waitForUpload(saved: Buffer): Promise<void> {
      await waitFor("the recovered clip's upload", () =>
        service.clips
          .list("larkspur")
          .some(({ bytes }) => saved.equals(Buffer.from(bytes.subarray(0, saved.length)))),
      );
    },
    waitForNoFiles: () => waitFor("the clips to leave the disk", () => readdirSync(folder).length === 0),
  };
}

test("a crashed page's clip is uploaded after Recover, and deleted after Discard", async () => {
  const { application, answer, listUploads, recordClip, waitForUpload, waitForNoFiles } = await start();
  const { crash } = application.automation.pages;
  const { page, saved } = await recordClip();
  await crash(page.id);
  assert.equal(await answer("Recover"), "A clip recording wasn’t saved");
  await waitForUpload(saved);
  await waitForNoFiles();

  const recorder = await application.page("record=clip");
  await recorder.click("a", { text: "Watch it in Meetings" });
  await recorder.waitFor(`document.querySelector(".clips video")?.readyState >= 2`);

  await crash((await recordClip()).page.id);
  await answer("Discard");
  await waitForNoFiles();
  assert.equal(listUploads().length, 1);
});

test("after the application was killed, its clip and one that was put off are offered again", async () => {
  const { application, answer, recordClip, waitForUpload, waitForNoFiles } = await start();
  const first = await recordClip();
  await application.automation.pages.crash(first.page.id);
  await answer("Not Now");
  const second = await recordClip();
  await application.kill();
  await application.restart();
  assert.equal(await answer("Recover"), "2 clip recordings weren’t saved");
  await waitForUpload(first.saved);
  await waitForUpload(second.saved);
  await waitForNoFiles();
});
