import assert from "node:assert/strict";
import { cpSync, globSync, mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { build } from "../scripts/build.ts";
import { REPOSITORY } from "../scripts/repository.ts";
import { startService } from "../service/service.ts";
import { JONAH, MARA } from "../service/users.ts";
import { MS_PER_MINUTE } from "../src/lang/time.shared.ts";
import { PRODUCTION_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { writeAgentDesktop } from "../src/testing/nativePrograms/testAgentDesktop.ts";
import { writeIslandHelpers } from "../src/testing/nativePrograms/testIslandHelpers.ts";
import { openAccountScreens } from "./support/accounts/accountScreens.ts";
import { pickFromTopBarMenu, waitForAccounts } from "./support/accounts/accounts.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startApplication } from "./support/application.ts";
import { createCardDriver } from "./support/cards.ts";
import { waitForCall } from "./support/media/calls.ts";
import { createCaptureDriver } from "./support/media/capturing.ts";
import { simulatePackagedMicrophoneUsers } from "./support/media/microphoneUsers.ts";
import { BYTES_PER_SECOND, listenToTranscription } from "./support/media/transcribing.ts";
import { createMenuDriver } from "./support/menus.ts";
import { findNotification } from "./support/notifications.ts";
import { type Page, waitForLaunchSplashToLeave } from "./support/page.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { openPlayground } from "./support/playground.ts";
import { watchProcesses } from "./support/processes.ts";
import { createUser } from "./support/user.ts";

// One day of a user with the packaged application. Each step starts from what the earlier ones have left.

const PLATFORMS = ["darwin", "win32", "linux"] as const;
const DAY_TIMEOUT_MS = 10 * MS_PER_MINUTE;

const EMPTY_DISPLAY = "Projector";
const LINK = `https://tidewater.${PRODUCTION_ROOT}/documents/tide-gauge`;
const EXPECTED_ERRORS = [
  // The calendar is read at any time, also without a network and during a sign-out.
  "Calendar poll failed",
  // On a busy machine, the helper that lists the microphone's users can miss its time limit.
  "Microphone consent store coverage is incomplete",
];
const SIGNED_TOKEN = /eyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{40,}/;

function createFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-day-"));
  after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

const appPath = createFolder();
await build({ production: true, into: appPath });

function createResources(platform: (typeof PLATFORMS)[number]) {
  const resourcesPath = createFolder();
  cpSync(join(REPOSITORY, "images/tray", platform), join(resourcesPath, "tray"), { recursive: true });
  writeAgentDesktop(resourcesPath, platform);
  if (platform === "darwin") writeIslandHelpers(resourcesPath);
  return { resourcesPath, setMicrophoneUsers: simulatePackagedMicrophoneUsers(resourcesPath) };
}

async function startDay(platform: (typeof PLATFORMS)[number]) {
  const service = await startService();
  after(() => service.stop());
  await service.shell.publish("today");
  const { resourcesPath, setMicrophoneUsers } = createResources(platform);
  const application = await startApplication({
    appPath,
    packaged: true,
    platform,
    resourcesPath,
    network: service.network,
    fixtures: ["logPageMessages"],
    // The minified code has no names by which the usual delays could find their timers.
    delays: ["3000:30000", "4000:30000", "10000:60000"],
  });
  after(() => application[Symbol.asyncDispose]());
  const { automation, waitFor } = application;
  // On a busy machine, the meeting's page could otherwise seem to hang, and lose its window.
  await automation.pages.setHangTimeout(MS_PER_MINUTE);
  await application.waitForOutput(/initialization completed/);
  await waitForLaunchSplashToLeave(automation, waitFor);
  // Linux cannot keep the capture controls out of the picture, so they need a display that is not shared.
  await automation.displays.add({
    bounds: { x: 1920, y: 0, width: 1280, height: 800 },
    label: EMPTY_DISPLAY,
  });

  return {
    ...createUser(application),
    ...createCardDriver(application),
    ...createCaptureDriver(application),
    ...listenToTranscription({ waitFor, service }),
    platform,
    canTranscribe: platform !== "linux",
    service,
    larkspur: service.member("larkspur"),
    tidewater: service.member("tidewater"),
    application,
    automation,
    waitFor,
    resourcesPath,
    setMicrophoneUsers,
    advanceTimers: await takeOverClock(await application.page("index.html")),
  };
}

type Day = Awaited<ReturnType<typeof startDay>>;

async function signInWithTwoAccounts({ application, selectWorkspace }: Day): Promise<void> {
  const screen = await openAccountScreens(application);
  const browser = createSystemBrowser(application);
  await screen.chooseProvider("google");
  await browser.signIn(MARA);
  await waitForAccounts(application, MARA);
  await pickFromTopBarMenu(application, "Add Another Account");
  await screen.chooseProvider("microsoft");
  await browser.signIn(JONAH);
  await waitForAccounts(application, MARA, JONAH);
  await screen.waitForWorkspaceCount(5);
  await selectWorkspace("Larkspur");
}

/** Reads a document, and leaves a change to the profile unsaved. Returns the profile's page. */
async function workInTabs({ openTab, waitForTabs }: Day): Promise<Page> {
  await (await openTab("Documents")).click(".sheet", { text: /Notes on violet/ });
  const profile = await openTab("Your profile");
  await profile.click("input[name=role]");
  await profile.type("!");
  await waitForTabs("Notes on violet, Your profile *");
  return profile;
}

/** macOS delivers the link in an event. Elsewhere it starts a second instance. */
async function followLinkFromOutside(day: Day): Promise<void> {
  const { application, automation, platform, waitFor, shownPage } = day;
  const readWindow = async () => (await automation.windows.list())[0]!;
  await automation.windows.minimize((await readWindow()).id);
  if (platform === "darwin") await automation.application.openUrl(`ai.palvix.desktop://open?url=${LINK}`);
  else assert.equal((await application.startSecondInstance(LINK)).code, 0);
  await shownPage(LINK);
  await waitFor("the window to come to the front", async () => (await readWindow()).focused);
}

/** Works in Larkspur for longer than the other workspaces keep their pages. */
async function leaveTidewater({ automation, advanceTimers, selectWorkspace, waitFor }: Day): Promise<void> {
  await selectWorkspace("Larkspur");
  await waitFor("Tidewater's pages to be discarded", async () => {
    await advanceTimers(10 * MS_PER_MINUTE);
    return (await automation.pages.list()).every(({ url }) => !url.startsWith("https://tidewater."));
  });
}

async function openNotificationOfDiscardedWorkspace(day: Day): Promise<void> {
  await leaveTidewater(day);
  day.tidewater.receiveMessage("The tide is high");
  const { id } = await findNotification(day.application, "The tide is high");
  await day.automation.notifications.click(id);
  await day.shownPage("?messageId=");
}

/** Returns the call's page, which shows the meetings once the call has ended. */
async function acceptCall({ larkspur, answerCard, application }: Day): Promise<Page> {
  larkspur.calls.ring();
  await answerCard("Incoming voice call", "Accept");
  const page = await waitForCall(application, "Your microphone is on");
  await page.click("button", { text: "Leave" });
  return page;
}

/** On macOS, the floating controls would be in the picture, so only the tray offers to stop. */
async function stopCapture({ application, automation, platform, waitForPill }: Day): Promise<void> {
  if (platform !== "darwin") return (await waitForPill()).pill.click("#stop");
  const [tray] = await automation.tray.list();
  await createMenuDriver(application, { tray: tray!.id }).pick("stopSharing");
}

/** Joins a meeting, moves its picture to a window of its own, and shares the screen. */
async function presentInMeeting(day: Day, page: Page) {
  await page.click("a", { text: /^Meetings/ });
  await page.click("button", { text: "Join meeting" });
  await page.click("button", { text: "Pop out" });
  const picture = await day.shownPage("about:blank");
  await picture.waitFor("document.querySelector('video')?.currentTime > 0");
  const playground = await openPlayground(day.application, page);
  await playground.click("share-screen");
  await (await day.waitForPicker()).press("Enter");
  await playground.result("share-screen", /^Live/);
  return { picture, playground };
}

async function shareScreenBesidePicture(day: Day, page: Page): Promise<void> {
  const { picture, playground } = await presentInMeeting(day, page);
  await stopCapture(day);
  await playground.result("share-screen", /The share was stopped/);
  await day.waitForPillToGo();
  await picture.click("button", { text: "Leave" });
  await day.waitFor("the picture's window to close", async () =>
    (await day.automation.pages.list()).every(({ id }) => id !== picture.id),
  );
}

async function recordClip(day: Day, page: Page): Promise<void> {
  await page.click("a", { text: /^Meetings/ });
  await page.click("button", { text: "Record a clip" });
  await page.click(".clip-panel button", { text: "Screen" });
  const picker = await day.waitForPicker();
  // On a busy machine, the first frames of the larger display with the window can take half a minute to encode.
  await picker.click(".source", { text: new RegExp(EMPTY_DISPLAY) });
  await picker.press("Enter");
  await page.waitFor(`document.querySelector(".clip-panel .danger:enabled") !== null`);
  await stopCapture(day);
  await page.waitFor(`document.querySelector(".clip-panel").innerText.includes("Your clip is saved")`);
  await page.click(".clip-panel button", { text: "Close" });
  assert.equal(day.service.clips.list("larkspur").length, 1);
}

async function transcribeZoomCall({ setMicrophoneUsers, answerCard, shownPage, hear }: Day): Promise<void> {
  setMicrophoneUsers("Zoom");
  await answerCard("Zoom · Transcribe with Zorbel?", "Transcribe");
  await hear(1);
  // The transcription does not wait for the meeting's page, which must have loaded before the network goes down.
  const page = await shownPage("?meetingScope=live_meeting");
  await page.waitFor("document.readyState === 'complete'");
}

/** The transcription goes on, and a workspace without a page tells what it missed. */
async function loseNetworkForAWhile(day: Day): Promise<void> {
  const { application, automation, service, tidewater, hear } = day;
  const goOnline = await service.goOffline();
  await automation.network.setOnline(false);
  tidewater.receiveMessage("Sent while the network was down");
  await goOnline();
  await automation.network.setOnline(true);
  const { id, title } = await findNotification(application, "While you were away");
  assert.equal(title, "New messages in 1 chat");
  await automation.notifications.close(id);
  if (!day.canTranscribe) return;
  const [microphone] = await hear(1);
  await hear(microphone!.committedBytes / BYTES_PER_SECOND + 1);
}

/** The sleep ends the transcription, which then goes on in a new meeting. */
async function sleepAndWake(day: Day): Promise<void> {
  const { application, automation, service, tidewater, canTranscribe } = day;
  await automation.power.raise("suspend");
  if (canTranscribe) await day.waitForEnd();
  const restore = service.notifier.disturb("lose");
  tidewater.notify("Your report is due");
  restore();
  await automation.power.raise("resume");
  const { title } = await findNotification(application, "While you were away");
  assert.equal(title, "1 new notification");
  if (!canTranscribe) return;
  await day.answerCard("Transcription stopped while", "Resume");
  await day.hear(1);
}

/** Returns the tabs that were open. */
async function quitWhilePresenting(day: Day, profile: Page): Promise<string> {
  const { application, automation, answer, service } = day;
  await day.selectWorkspace("Larkspur");
  const { picture, playground } = await presentInMeeting(day, await day.openTab("Meetings"));
  const tabs = await day.readTabs();
  const verb = day.platform === "win32" ? "Exit" : "Quit";
  const question = `${verb} Zorbel and leave the meeting?`;

  await automation.application.quit();
  assert.equal(await answer("Stay in the meeting"), question);
  await playground.result("share-screen", /^Live/);
  assert.match(await picture.text(), /Leave/);
  assert.match(await profile.evaluate("document.querySelector('input[name=role]').value"), /!$/);

  await automation.application.quit();
  assert.equal(await answer(`${verb} and leave`), question);
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
  assert.ok(service.meetings.list("larkspur").every(({ status }) => status !== "LIVE"));
  return tabs;
}

async function signOutOfEverything({ application, answer }: Day): Promise<void> {
  await pickFromTopBarMenu(application, "Sign Out of All Accounts");
  await answer("Sign out");
  await (await openAccountScreens(application)).waitForWorkspaceCount(0);
  await waitForAccounts(application);
}

/** `output` includes every message that a page has received. */
function assertNothingIsLeaked({ application: { appData }, service }: Day, output: string): void {
  const names = globSync("**", { cwd: appData }).filter((name) => statSync(join(appData, name)).isFile());
  const files = new Map(names.map((name) => [name, readFileSync(join(appData, name), "latin1")]));
  const log = files.get(names.find((name) => name.endsWith("zorbel-main.log"))!)!;
  const errors = log.split("\n").filter((line) => line.includes('"level":"error"'));
  assert.deepEqual(
    errors.filter((line) => !EXPECTED_ERRORS.some((expected) => line.includes(expected))),
    [],
  );

  const leaks = [...files].filter(([, text]) => SIGNED_TOKEN.test(text)).map(([name]) => name);
  assert.deepEqual(leaks, []);
  // The root page has access tokens, but never a refresh token.
  for (const token of service.authority.listRefreshTokens())
    assert.ok(!output.includes(token.split(".")[2]!));
}

for (const platform of PLATFORMS) {
  test(`a working day on ${platform}`, { timeout: DAY_TIMEOUT_MS }, async () => {
    const day = await startDay(platform);
    const { application } = day;
    await signInWithTwoAccounts(day);
    const profile = await workInTabs(day);
    await followLinkFromOutside(day);
    await openNotificationOfDiscardedWorkspace(day);
    const meetings = await acceptCall(day);
    await shareScreenBesidePicture(day, meetings);
    await recordClip(day, meetings);
    // Now, because a transcription keeps the pages of all workspaces.
    await leaveTidewater(day);
    if (day.canTranscribe) await transcribeZoomCall(day);
    await loseNetworkForAWhile(day);
    await sleepAndWake(day);
    const tabs = await quitWhilePresenting(day, profile);
    const { output } = application;

    await application.restart();
    await day.waitForTabs(tabs);
    await waitForAccounts(application, MARA, JONAH);
    await signOutOfEverything(day);
    const waitForProcessesToEnd = watchProcesses(application.appData, day.resourcesPath);
    assert.deepEqual(await application.quit(), { code: 0, signal: null });
    await waitForProcessesToEnd();
    assertNothingIsLeaked(day, output + application.output);
  });
}
