/*
 * Runs the permission request handler and the check handler against fake pages and compares what
 * they allow. setUp mocks the clock and the platform, grants both devices and returns an active
 * page with helpers to click, switch tabs, request and check. One table covers the situations a
 * page can be in, another the events that can happen while the macOS prompt is open. The other
 * tests follow sequences in which a click, a grant, a meeting or a dialog changes later answers.
 * The handlers are shared by the tests, so leftover state has to expire or be reset.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { type BrowserWindow, systemPreferences } from "electron";
import { preferenceControls } from "../../../runtime/shell/system/systemPreferences.ts";
import { setOpenDialog } from "../../rootWindow/overlay/openDialog.shared.ts";
import { watchOverlayVisibility } from "../../rootWindow/overlay/openDialogMirror.ts";
import { answerMessageBoxes, CANCEL, CONFIRM, HERE, TestPage, THERE } from "../../testing/testPages.ts";
import { markShellControlMediaInput } from "../../workspaceContents/mediaControlInput.ts";
import {
  forgetAllWorkspaceUserGestures,
  markWorkspaceNativeMediaContinuation,
  markWorkspaceUserGesture,
} from "../../workspaceContents/userGestures.ts";
import { createPermissionCheckHandler, createPermissionRequestHandler } from "./sessionPermissions.ts";

/**
 * A partial window behind a cast: code that calls any other method on it throws, and the type
 * checker does not warn.
 */
const rootWindow = { isDestroyed: () => false, isMinimized: () => false, isVisible: () => true, show() {} };
const handleRequest = createPermissionRequestHandler(rootWindow as BrowserWindow);
const handleCheck = createPermissionCheckHandler();
const { setMediaAccess } = preferenceControls;

const AUDIO = { mediaTypes: ["audio"] };
const VIDEO = { mediaTypes: ["video"] };
const FOREIGN_FRAME = { isMainFrame: false, requestingUrl: THERE, embeddingOrigin: HERE };

watchOverlayVisibility();
let minutes = 0;

/** Returns the active page. Each call starts a minute later, past the limits on repeated dialogs. */
function setUp(t: TestContext, platform: NodeJS.Platform = "linux") {
  t.mock.timers.enable({ apis: ["Date", "setTimeout"], now: ++minutes * 60_000 });
  // Must follow the enabling of the timers, so that it picks up the mocked Date.now. Code that
  // measures with either clock then sees the same jumps.
  t.mock.method(performance, "now", Date.now);
  t.mock.property(process, "platform", platform);
  // A dialog left open would cover the page of the next test.
  t.after(() => setOpenDialog(null));
  setMediaAccess("microphone", "granted");
  setMediaAccess("camera", "granted");
  const page = Object.assign(new TestPage(t).show(), { session: {} });
  // The given details come last, so that a test can override the frame flag and the URL.
  const describe = (details: object) => ({ isMainFrame: true, requestingUrl: page.url, ...details });
  return {
    page,
    click: () => markWorkspaceUserGesture(page.contents),
    switchTab: () => void new TestPage(t, "other").show(),
    async request(permission: string, details: object = {}): Promise<boolean | undefined> {
      const answers: boolean[] = [];
      await handleRequest(page.contents, permission, (answer) => answers.push(answer), describe(details));
      // The handler must call back exactly once, whether it grants, refuses or fails.
      assert.equal(answers.length, 1);
      return answers[0];
    },
    check(permission: string, given: object = {}): boolean {
      const details = describe(given);
      // The origin comes from the merged details, so a foreign frame is checked under its own
      // origin and not the page's.
      return handleCheck(page.contents, permission, new URL(details.requestingUrl).origin, details);
    },
  };
}

type Setting = ReturnType<typeof setUp>;

const WITHOUT_GESTURE = ["fullscreen", "display-capture", "speaker-selection", "clipboard-sanitized-write"];
const WITH_GESTURE = ["media", "clipboard-read"];
/**
 * Refused in every row of the table, even after a click on the active page.
 */
const NEVER = ["notifications", "geolocation", "hid"];

/**
 * Each row holds the situation, a step that brings it about, details that override the frame, and
 * the permissions granted. Whatever the row leaves out must be refused.
 */
const SITUATIONS: [string, (setting: Setting) => unknown, details: object, granted: string[]][] = [
  ["after a click", () => {}, {}, [...WITH_GESTURE, ...WITHOUT_GESTURE]],
  ["without a click", () => forgetAllWorkspaceUserGestures(), {}, WITHOUT_GESTURE],
  ["in a background tab", ({ switchTab }) => switchTab(), {}, []],
  ["under a dialog", ({ click }) => [setOpenDialog("about"), click()], {}, []],
  ["in a foreign frame", () => {}, FOREIGN_FRAME, ["fullscreen"]],
  ["in a frame of its own origin", () => {}, { isMainFrame: false }, ["media", "fullscreen"]],
  [
    "in its own frame within a foreign one",
    () => {},
    { isMainFrame: false, embeddingOrigin: THERE },
    ["fullscreen"],
  ],
  ["outside its workspace", ({ page }) => Object.assign(page, { url: THERE }), {}, []],
];

for (const [situation, arrange, given, expected] of SITUATIONS) {
  test(`requests and checks agree on what a page may do ${situation}`, async (t) => {
    const setting = setUp(t);
    // The click comes before the arrangement, so that a row can take it away again. The dialog row
    // clicks once more after opening the dialog, to show that even a fresh click does not help
    // there.
    setting.click();
    arrange(setting);
    const details = { ...AUDIO, ...given };
    // The whole list runs on one click. The request for display-capture needs it and comes after
    // media and clipboard-read, so those two must leave it in place.
    for (const permission of [...WITH_GESTURE, ...WITHOUT_GESTURE, ...NEVER]) {
      const isGranted = expected.includes(permission);
      assert.equal(setting.check(permission, details), isGranted, `check of ${permission}`);
      // The check lets a page offer to share the screen, but its request needs a click.
      const lacksClick = permission === "display-capture" && situation === "without a click";
      assert.equal(
        await setting.request(permission, details),
        isGranted && !lacksClick,
        `request for ${permission}`,
      );
    }
  });
}

test("opening an external URL uses up the click, but reading the clipboard does not", async (t) => {
  const { click, request } = setUp(t);
  const mail = { externalURL: "mailto:mara@here.example" };
  click();
  assert.equal(await request("clipboard-read"), true);
  // The next request still succeeds, so a refusal of a foreign frame leaves the click unspent.
  assert.equal(await request("openExternal", { ...mail, ...FOREIGN_FRAME }), false);
  assert.equal(await request("openExternal", mail), true);
  assert.equal(await request("openExternal", mail), false);
  // The microphone needs a click as well, and the granted openExternal has used it up.
  assert.equal(await request("media", AUDIO), false);
});

test("a request that throws is refused", async (t) => {
  const { click, request } = setUp(t, "darwin");
  t.mock.method(console, "warn", () => {});
  // The handler reads this status on macOS, so the throw happens in the middle of the request and
  // must come out as a refusal.
  t.mock.method(systemPreferences, "getMediaAccessStatus", () => assert.fail("The OS does not answer"));
  click();
  assert.equal(await request("media", AUDIO), false);
});

test("in the background or under a dialog, a page keeps its device but gets no other", async (t) => {
  const { page, switchTab, request, check } = setUp(t);
  // Makes the camera the device that the page already uses, and the microphone the other one.
  page.report({ mediaType: "video", state: "active" });
  // The steps add up: in the second round the page is in a background tab and a dialog is open as
  // well.
  for (const leave of [switchTab, () => setOpenDialog("about")]) {
    leave();
    assert.deepEqual([check("media", VIDEO), await request("media", VIDEO)], [true, true]);
    assert.deepEqual([check("media", AUDIO), await request("media", AUDIO)], [false, false]);
  }
});

test("a muted participant may play on any output, but not turn on the microphone", async (t) => {
  const { page, switchTab, request, check } = setUp(t);
  page.joinMeeting().report({ mediaType: "audio", state: "inactive" });
  // The first step does nothing, so the active page is tested before the tab is switched and the
  // dialog opened.
  for (const leave of [() => {}, switchTab, () => setOpenDialog("about")]) {
    leave();
    // No click precedes this. The check with a single mediaType passes because playing on an
    // output depends on it, while the request would turn on the microphone and is refused even for
    // the active page.
    assert.deepEqual([check("media", { mediaType: "audio" }), await request("media", AUDIO)], [true, false]);
    assert.equal(check("media", { mediaType: "video" }), false);
    assert.equal(check("media", { mediaType: "unknown" }), false);
    assert.equal(check("media", { mediaType: "audio", ...FOREIGN_FRAME }), false);
  }
  // Leaving the meeting takes away the right to play on any output.
  page.report({ state: "meeting-inactive" });
  assert.equal(check("media", { mediaType: "audio" }), false);
});

test("picking a screen allows the microphone, and that grant allows the camera", async (t) => {
  const { page, request } = setUp(t);
  // Stands in for a click, which this test does not make.
  markWorkspaceNativeMediaContinuation(page.contents);
  for (const details of [AUDIO, VIDEO]) {
    // The microphone is requested 4 seconds after the pick and the camera 8 seconds after it, but
    // only 4 seconds after the microphone's grant. That grant is what carries the second request.
    t.mock.timers.tick(4000);
    assert.equal(await request("media", details), true);
  }
});

test("a call control lets a background page turn on the microphone", async (t) => {
  const { page, switchTab, request } = setUp(t);
  switchTab();
  // The page is in the background and was not clicked, so this mark alone accounts for the grant.
  markShellControlMediaInput(page.contents, () => true);
  assert.equal(await request("media", AUDIO), true);
});

test("a request for no device needs a click", async (t) => {
  const { click, request } = setUp(t, "darwin");
  // With no device in the list the OS has nothing to deny, so the click alone decides.
  assert.equal(await request("media", { mediaTypes: [] }), false);
  click();
  assert.equal(await request("media", { mediaTypes: [] }), true);
});

test("Windows remembers a grant for the active page, until the OS denies the device", async (t) => {
  const { page, click, switchTab, request, check } = setUp(t, "win32");
  // Windows has no prompt to raise here, and an undecided status is not a denial. The first
  // request therefore fails only for want of a click.
  setMediaAccess("microphone", "not-determined");
  assert.equal(await request("media", AUDIO), false);
  click();
  assert.equal(await request("media", AUDIO), true);
  // No new click is made, so the check passes on the remembered grant. It covers the microphone
  // alone, and the camera stays refused.
  t.mock.timers.tick(10_001);
  assert.deepEqual([check("media", AUDIO), check("media", VIDEO)], [true, false]);
  switchTab();
  assert.equal(await request("media", AUDIO), false);
  page.show();
  // The page is active again, so the refusals come from the OS status, which overrides the
  // remembered grant.
  setMediaAccess("microphone", "denied");
  assert.deepEqual([check("media", AUDIO), await request("media", AUDIO)], [false, false]);
});

/**
 * Each row holds an event during the open prompt and whether allowing it afterwards still counts.
 * A dialog that covered the page spoils the request even if it has closed again by then.
 */
const DURING_PROMPT: [string, (setting: Setting) => unknown, isGranted: boolean][] = [
  ["the window loses the focus", () => forgetAllWorkspaceUserGestures({ invalidatePending: false }), true],
  ["the source picker opens", () => setOpenDialog("screen-sharing"), true],
  ["another dialog comes and goes", () => [setOpenDialog("about"), setOpenDialog(null)], false],
  ["the page navigates", ({ page }) => page.navigate(), false],
  ["the page is closed", ({ page }) => page.destroy(), false],
  ["the user switches tabs", ({ switchTab }) => switchTab(), false],
];

for (const [event, happen, isGranted] of DURING_PROMPT) {
  test(`allowing the macOS prompt ${isGranted ? "counts" : "comes too late"} after ${event}`, async (t) => {
    const setting = setUp(t, "darwin");
    setMediaAccess("microphone", "not-determined");
    setting.click();
    // Not awaited yet, so the event happens while the request waits for the prompt.
    const answer = setting.request("media", AUDIO);
    happen(setting);
    // The user takes 20 seconds to answer. The click is judged when the request starts, so a slow
    // answer alone must not cause a refusal.
    t.mock.timers.setTime(Date.now() + 20_000);
    // Setting the status also answers the simulated prompt that the request is waiting for.
    setMediaAccess("microphone", "granted");
    assert.equal(await answer, isGranted);
  });
}

test("without a click, a page may raise the macOS prompt but never the settings dialog", async (t) => {
  const { request } = setUp(t, "darwin");
  const shown = answerMessageBoxes(t, () => CANCEL);
  for (const status of ["denied", "granted"] as const) {
    setMediaAccess("camera", "not-determined");
    const answer = request("media", VIDEO);
    // Read without an await in between, so the handler has to raise the prompt within the call
    // itself.
    assert.deepEqual(preferenceControls.readOpenPrompts(), ["camera"]);
    setMediaAccess("camera", status);
    assert.equal(await answer, status === "granted");
  }
  // The denied round gives a reason to offer the settings, but without a click no box may appear.
  assert.deepEqual(shown, []);
});

test("offers each denied device's settings once, and again 15 seconds after the dialog closed", async (t) => {
  const { click, request } = setUp(t, "darwin");
  setMediaAccess("microphone", "denied");
  // Restricted counts as denied too, so both devices are due a settings dialog.
  setMediaAccess("camera", "restricted");
  const ask = (details: object) => {
    click();
    return request("media", details);
  };
  // Runs while a box is open. During the second box, the camera's, 20 seconds pass and the camera
  // is requested again. That must not open a third box, because a dialog on screen blocks another
  // for its device however long it stays.
  const shown = answerMessageBoxes(t, async (count) => {
    if (count === 2) {
      t.mock.timers.tick(20_000);
      await ask(VIDEO);
    }
    return CONFIRM;
  });
  // Video is listed first, yet the microphone's box comes first, since the devices have a fixed
  // order.
  assert.equal(await ask({ mediaTypes: ["video", "audio"] }), false);
  assert.match(shown.map(({ message }) => message).join(), /microphone.*camera/i);
  // The cooldown runs from the closing of the camera's box. After 14,999 ms the request opens
  // nothing and the count stays at 2; one millisecond later it opens the third box.
  t.mock.timers.tick(14_999);
  await ask(VIDEO);
  assert.equal(shown.length, 2);
  t.mock.timers.tick(1);
  await ask(VIDEO);
  assert.equal(shown.length, 3);
  // Each device has its own cooldown. The microphone's box closed before the camera's opened, so
  // it may appear again, with the same content as the first.
  await ask(AUDIO);
  assert.deepEqual(shown[3], shown[0]);
});
