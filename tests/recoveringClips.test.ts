/*
 * Interrupts recordings by crashing their page or killing the application, and checks that the
 * copy on disk is uploaded or deleted as the user chooses. All tests share one application and one
 * service, and they build on each other: the second reuses a page that the first leaves open, and
 * the third counts the uploads of both. They therefore have to run in this order. Each recovery is
 * checked twice, by comparing bytes at the service and by waiting for the spool folder to become
 * empty.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "./support/page.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/** Enough for the video's header and some frames. */
const PLAYABLE_BYTES = 30_000;

const application = await startSignedIn();
const { appData, service, waitFor } = application;
const { answer } = createUser(application);
const folder = join(appData, "profile", "clip-spool");

const listUploads = () => service.clips.list("larkspur");
const listVideos = () =>
  (existsSync(folder) ? readdirSync(folder) : []).filter((name) => name.endsWith(".webm"));
/**
 * Counts files of all kinds, not just videos, so anything stored beside a clip has to be removed
 * too.
 */
const waitForNoFiles = () => waitFor("the clips to leave the disk", () => readdirSync(folder).length === 0);

async function openRecorder(): Promise<Page> {
  const { page, click } = await openPlayground(application);
  await click("record-clip");
  return page;
}

/** Records the camera. Returns what is on disk of the clip once that can be played. */
async function recordClip(page?: Page) {
  // Taken before the recording starts, because a clip that was put off still has its video in the
  // folder. Without this list, that old file could be mistaken for the new one.
  const earlier = listVideos();
  page ??= await openRecorder();
  await page.click(".clip-panel button", { text: "Camera only" });
  // The check stays falsy while there is no new video or it is too short, and then yields the
  // bytes themselves. They are a snapshot of a file that goes on growing until the crash.
  const saved = await waitFor("the clip's video", () => {
    const name = listVideos().find((video) => !earlier.includes(video));
    const video = name && readFileSync(join(folder, name));
    return video && video.length >= PLAYABLE_BYTES && video;
  });
  return { saved, crash: () => application.automation.pages.crash(page.id) };
}

/**
 * Compares only the beginning of an upload, since the recording went on after the snapshot. With
 * 31,000 saved bytes, the first 31,000 of the upload must be equal; a shorter upload cannot match.
 */
const waitForUpload = (saved: Buffer) =>
  waitFor("the recovered clip's upload", () =>
    listUploads().some(({ bytes }) => saved.equals(Buffer.from(bytes.subarray(0, saved.length)))),
  );

test("after its page has crashed, a clip can be recovered", async () => {
  const { saved, crash } = await recordClip();
  await crash();
  assert.equal(await answer("Recover"), "A clip recording wasn’t saved");
  await waitForUpload(saved);
  await waitForNoFiles();
  const recorder = await application.page("record=clip");
  await recorder.click("a", { text: "Watch it in Meetings" });
  await recorder.waitFor(`document.querySelector(".clips video")?.readyState >= 2`);
});

test("a clip can be recovered in the recorder that was opened for an earlier one", async () => {
  const recorder = await application.page("/meetings");
  // Turns the page that the first test left in Meetings into a recorder again, so that no new one
  // is opened for this clip.
  await recorder.evaluate(`location.href = "/?record=clip"`);
  const { saved, crash } = await recordClip(recorder);
  await crash();
  // The crashed page has to offer its choices again before the dialog is answered. The recovery
  // then finds a recorder that is already open.
  await recorder.waitFor(`document.querySelector(".clip-panel")?.innerText.includes("Camera only")`);
  await answer("Recover");
  await waitForUpload(saved);
  await waitForNoFiles();
});

test("Discard deletes the clip", async () => {
  const { crash } = await recordClip();
  await crash();
  await answer("Discard");
  await waitForNoFiles();
  // The two uploads come from the tests before this one, so the discarded clip has added none.
  assert.equal(listUploads().length, 2);
});

test("after the application was killed, its clip and one that was put off are offered", async () => {
  const first = await recordClip();
  await first.crash();
  // Putting a clip off keeps its file, which the next start has to find together with that of the
  // killed run.
  await answer("Not Now");
  const second = await recordClip();
  await application.kill();
  await application.restart();
  await application.waitForOutput(/initialization completed/, { within: 60_000 });
  // One answer covers both clips, and the message has to count them. The waits below check that
  // neither is left out.
  assert.equal(await answer("Recover"), "2 clip recordings weren’t saved");
  await waitForUpload(first.saved);
  await waitForUpload(second.saved);
  await waitForNoFiles();
});
