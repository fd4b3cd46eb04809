/*
 * Drives the real tray icon module against simulated platforms, desktops and time, and checks the
 * icon, its texts, its menu and the window. setUpTray opens a window for the chosen platform,
 * loads the module and hands it a fake computer control that the test can switch. Tests then
 * change state through `root` or act through `controls` and `menu`, let pending work settle, and
 * read the result. Waiting matters, because clicks and menu rebuilds may finish asynchronously.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app, nativeImage } from "electron";
import { getTrayIconPath } from "../../rootWindow/attention/iconImages.ts";
import { enterLinuxSession } from "../../testing/nativePrograms/testLinuxSession.ts";
import { driveMenu, showWindowForMenus, WORKSPACE } from "../../testing/testMenus.ts";
import { controls, settle } from "../../testing/testRootWindow.ts";

/**
 * Reads the list afresh on every call, since a recreated tray is another entry with another id.
 * Use it only while a tray exists.
 */
const readTray = () => controls.tray.list()[0]!;
/**
 * Putting "App" for the application's name keeps the expected tooltips independent of that name.
 */
const readTexts = () => [readTray().title, readTray().tooltip.replace(app.getName(), "App")];
/**
 * Takes a function, not an id, because no tray exists yet when this line runs.
 */
const menu = driveMenu(() => ({ tray: readTray().id }));

/**
 * With `isControlLocked`, the fake refuses to turn computer control off, as a policy would.
 */
async function setUpTray(t: TestContext, platform: NodeJS.Platform, { isControlLocked = false } = {}) {
  const root = await showWindowForMenus(t, platform);
  const { trayIcon } = await root.load<typeof import("./trayIcon.ts")>("../ui/tray/trayIcon.ts");
  let isActive = false;
  let onStatus = () => {};
  const setControlled = (value: boolean) => {
    // The value must change before the listener runs, because the listener reads it back through
    // `isActive`.
    isActive = value;
    onStatus();
  };
  const hasTray = trayIcon.setUp({
    isActive: () => isActive,
    subscribeStatus(listener) {
      onStatus = listener;
      return () => {};
    },
    enableComputerControl: async () => false,
    // Returns whether the setting was turned off; a locked one is left alone and gives false.
    turnOff() {
      if (!isControlLocked) root.setIsComputerControlEnabled(false);
      return !isControlLocked;
    },
    stop: () => setControlled(false),
  });
  t.after(() => trayIcon.tearDown());
  // Each call starts from NO_SCREEN_SHARING, so changes from an earlier call do not carry over.
  const share = (changes: object, recordingTake: ReturnType<typeof root.getRecordingClipTake> = null) =>
    root.publishNativeScreenSharingState(
      { ...root.NO_SCREEN_SHARING, ...changes },
      { recordingTake, isPillBurnedIntoCapture: false },
    );
  return { root, trayIcon, hasTray, setControlled, share };
}

test("Linux: the tray follows its setting, survives a failed creation and ends with the teardown", async (t) => {
  const { root, trayIcon, hasTray } = await setUpTray(t, "linux");
  assert.equal(hasTray, false);
  // Creation fails only while the setting is switched on. The error is logged once and no tray is
  // kept, which leaves the way open for another attempt.
  controls.tray.setCreationFails(true);
  root.setIsTrayIconEnabled(true);
  controls.tray.setCreationFails(false);
  assert.deepEqual([root.isTrayIconAvailable(), root.countLogged("Failed to create tray icon")], [false, 1]);
  // The module reacts to changes of the setting, so it must go off and on again to cause the
  // second attempt.
  root.setIsTrayIconEnabled(false);
  root.setIsTrayIconEnabled(true);

  // The window starts visible: the first click hides it and the item then offers "Show", the
  // second click brings it back.
  for (const [isVisible, label] of [
    [false, "Show"],
    [true, "Hide"],
  ] as const) {
    controls.tray.click(readTray().id);
    await settle();
    await root.advanceTime(0);
    assert.deepEqual([root.window.isVisible(), menu.item("toggleWindow")?.label], [isVisible, label]);
  }

  // The teardown also ends the subscription to the setting, so switching it on again must create
  // nothing.
  trayIcon.tearDown();
  root.setIsTrayIconEnabled(false);
  root.setIsTrayIconEnabled(true);
  assert.deepEqual([controls.tray.list(), root.isTrayIconAvailable()], [[], false]);
});

/** Returns a Wayland desktop whose tray has not started, with Zorbel's window hidden. */
async function startHiddenAtLogin(t: TestContext) {
  const session = enterLinuxSession(t, { XDG_SESSION_TYPE: "wayland" });
  const { root, trayIcon } = await setUpTray(t, "linux");
  root.setIsTrayIconEnabled(true);
  await root.hideRootWindowForUserActivation();
  // The id of the first icon is kept so that tests can tell whether the icon was replaced.
  return { session, root, trayIcon, firstIcon: readTray().id };
}

test("Linux, hidden start on a desktop with a tray: the window stays hidden", async (t) => {
  const { session, root, trayIcon, firstIcon } = await startHiddenAtLogin(t);
  // The tray is there before the first check, so the method returns at once and keeps the same
  // icon.
  session.addTray();
  await trayIcon.revealWindowWithoutTray();
  assert.deepEqual([root.window.isVisible(), readTray().id], [false, firstIcon]);
});

type TestTray = Awaited<ReturnType<typeof setUpTray>>;

/**
 * `act` runs during the wait of ten seconds that follows the first failed check for a tray.
 * `isShown` is the state of the window expected at the end.
 */
const hiddenStarts: Record<
  string,
  { act?(root: TestTray["root"], addTray: () => void): unknown; isShown: boolean }
> = {
  "the window is shown after some seconds": { isShown: true },
  "the icon is created again if the tray starts later": {
    act: (_root, addTray) => addTray(),
    isShown: false,
  },
  "a window that the user has opened gets no focus": {
    act: (root) => root.revealRootWindowForUserActivation(),
    isShown: true,
  },
  "no window is shown during a quit": { act: (root) => root.claimTerminalAction("quit"), isShown: false },
};
for (const [title, { act, isShown }] of Object.entries(hiddenStarts)) {
  test(`Linux, hidden start on a desktop without a tray: ${title}`, async (t) => {
    const { session, root, trayIcon, firstIcon } = await startHiddenAtLogin(t);
    let isDone = false;
    // Not awaited, because the method sleeps until the test moves the time forward below.
    void trayIcon.revealWindowWithoutTray().then(() => (isDone = true));
    // Waits until the first check has missed the tray. Acting earlier could let that check succeed
    // and skip the path under test.
    while (!session.wasTrayMissed()) await settle();
    assert.equal(root.window.isVisible(), false);
    await act?.(root, session.addTray);
    // Installed after `act`, so that the focus given when the user opens the window is not
    // counted.
    const focus = t.mock.method(root.window, "focus");
    // Moving in steps until the promise settles covers both the sleep and the asynchronous second
    // check after it.
    while (!isDone) await root.advanceTime(1000);
    // Only the case without `act` has the tray code reveal the window, so only there is one focus
    // call expected.
    assert.deepEqual([root.window.isVisible(), focus.mock.callCount()], [isShown, act ? 0 : 1]);
    const icons = controls.tray.list().map(({ id }) => id);
    // One icon remains if the tray came late, and none otherwise. The first icon is gone in either
    // case, since recreating it also destroys the old one.
    assert.equal(icons.length, title.startsWith("the icon is created again") ? 1 : 0);
    assert.ok(!icons.includes(firstIcon));
  });
}

test("macOS: image, title and tooltip show the most important activity, and the clocks tick", async (t) => {
  const { root, setControlled, share } = await setUpTray(t, "darwin");
  assert.deepEqual(readTexts(), ["", "App: no unread messages"]);
  root.setServers({ ...WORKSPACE, badge: "•" });
  assert.deepEqual(readTexts(), ["•", "App: you have unread messages"]);
  root.setServers({ ...WORKSPACE, badge: 3 });
  assert.deepEqual(readTexts(), ["3", "App: 3 unread notifications"]);
  // Computer control stays active from here on, yet the meeting, sharing and clip texts below
  // replace its own. This shows that they rank higher.
  setControlled(true);
  assert.deepEqual(readTexts(), ["●", "App — Zorbel AI is controlling this computer"]);

  root.setMeeting({ status: "streaming", startedAt: Date.now() });
  // 65 seconds are one minute and five seconds, hence "1:05".
  await root.advanceTime(65_000);
  assert.deepEqual(readTexts(), ["1:05", "App — transcribing this meeting"]);
  // Paused at 1:05, the clock must show the same value after five more seconds.
  root.setMeeting({ pausedAt: Date.now() });
  await root.advanceTime(5000);
  assert.equal(readTray().title, "1:05");
  root.setMeeting({ status: "idle" });

  share({ isSharing: true, sharingSinceMs: Date.now() }, { status: "paused", elapsedMs: 0 });
  await root.advanceTime(65_000);
  assert.deepEqual(readTexts(), ["Sharing · 01:05", "App — sharing your screen"]);
  assert.equal(menu.item("recordClip")?.label, "Clip Paused");
  controls.theme.set({ dark: true });
  await settle();
  // Sharing is still on and the theme is now dark, so the expected image is the capturing one for
  // a dark menu bar. Images are compared by content.
  const dark = getTrayIconPath({ platform: "darwin", isCapturing: true, isDarkMenuBar: true });
  assert.equal(readTray().image, nativeImage.createFromPath(dark).toDataURL());

  // A clip shows no title, only a tooltip equal to the label of its disabled status item. The stop
  // item is enabled until a stop is already pending.
  for (const [changes, clipLabel, label, enabled] of [
    [{ clip: { status: "countdown" } }, "Starting Clip…", "Cancel Recording", true],
    [{ clip: { status: "recording" } }, "Recording a Clip…", "Stop and Save Clip", true],
    [{ clip: { status: "recording" }, isClipStopPending: true }, "Saving Clip…", "Stop and Save Clip", false],
  ] as const) {
    share({ purpose: "clip", isClipRecordingWithoutGrant: true, ...changes });
    assert.deepEqual(readTexts(), ["", `App — ${clipLabel}`]);
    assert.partialDeepStrictEqual(["recordClip", "stopSharing"].map(menu.item), [
      { label: clipLabel, enabled: false },
      { label, enabled },
    ]);
  }
});

test("under a dialog or during shutdown, only the items that stop something stay enabled", async (t) => {
  const { root, setControlled, share } = await setUpTray(t, "darwin");
  // A single "&" in a menu label marks a shortcut letter, so a literal one must be doubled.
  root.setMeeting({ status: "detected", platform: "Q&A" });
  assert.equal(menu.item("transcribeMeeting")?.label, "Transcribe Q&&A");
  // The fake's enableComputerControl resolves to false, so the item must end up unticked.
  menu.pick("allowComputerControl");
  await settle();
  assert.equal(menu.item("allowComputerControl")?.checked, false);

  root.setIsUpdateCheckAvailable(true);
  root.setUpdateOperationStatus("ready");
  share({ isSharing: true, areControlsHidden: true });
  const picked = ["recordClip", "transcribeMeeting", "showSharingControls", "meetingDetectionSettings"];
  for (const id of [...picked, "stopSharing", "restartToUpdate"]) menu.pick(id);
  await settle();
  // The settings item is picked fourth but its action arrives last, after those of the items
  // picked later.
  assert.deepEqual(root.takeDispatched(), [
    "menu-bar/record-clip-clicked",
    "toolbar/external-transcription-clicked",
    "tray/show-sharing-controls-clicked",
    "tray/stop-sharing-clicked",
    "updates/restart-to-update-requested",
    "external-meeting/settings-dialog-opened",
  ]);

  root.claimTerminalAction("relaunch");
  // The same items are picked as before, with toggleWindow in place of recordClip. Nothing may be
  // dispatched, and the window must not be hidden.
  for (const id of ["toggleWindow", ...picked.slice(1)]) menu.pick(id);
  await settle();
  assert.deepEqual([root.takeDispatched(), root.window.isVisible()], [[], true]);
  root.setIsComputerControlEnabled(true);
  setControlled(true);
  root.setMeeting({ status: "streaming" });
  // allowComputerControl belongs here because its setting is on, so picking it turns control off.
  const stoppers = "allowComputerControl stopComputerControl quit";
  assert.equal(menu.listEnabled().join(" "), `toggleWindow stopTranscribing pauseTranscribing ${stoppers}`);

  // With a dialog open instead of a relaunch under way, the two sharing items are enabled again.
  root.releaseTerminalAction("relaunch");
  root.setOpenDialog("about");
  assert.equal(
    menu.listEnabled().join(" "),
    `toggleWindow stopTranscribing pauseTranscribing showSharingControls stopSharing ${stoppers}`,
  );
  for (const id of ["stopComputerControl", "allowComputerControl"]) menu.pick(id);
  // "quit" is last, so "stopSharing" just before it proves that both computer control items have
  // left the enabled list.
  assert.equal(menu.listEnabled().at(-2), "stopSharing");
});

test("a setting that an administrator has locked on stays ticked", async (t) => {
  const { root } = await setUpTray(t, "darwin", { isControlLocked: true });
  root.setIsComputerControlEnabled(true);
  root.lockRendererAtomWritesToPolicy(["isExternalMeetingDetectionEnabled"]);
  // Opening and closing a dialog makes the menu rebuild, which brings the new lock into the item.
  root.setOpenDialog("about");
  root.setOpenDialog(null);
  assert.partialDeepStrictEqual(menu.item("detectMeetings"), { checked: true, enabled: false });
  menu.pick("allowComputerControl");
  assert.equal(menu.item("allowComputerControl")?.checked, true);
});

test("Windows: an open menu is rebuilt only after it closes, and progress never rebuilds it", async (t) => {
  const { root, share } = await setUpTray(t, "win32");
  const { id } = readTray();
  // Three ways in which an open menu comes to count as closed: it reports closing, the icon is
  // clicked, or 30 seconds pass.
  const closings = [
    () => controls.tray.setMenuOpen(id, false),
    () => controls.tray.click(id),
    () => root.advanceTime(30_000),
  ];
  for (const close of closings) {
    controls.tray.setMenuOpen(id, true);
    root.setOpenDialog("about");
    await root.advanceTime(0);
    // The open dialog should disable this item. That it is still enabled shows that the old menu
    // is in place.
    assert.equal(menu.item("recordClip")?.enabled, true);
    await close();
    await settle();
    assert.equal(menu.item("recordClip")?.enabled, false);
    root.setOpenDialog(null);
  }

  const record = (elapsedMs: number) =>
    share({ isSharing: true, purpose: "clip", clip: { status: "recording", elapsedMs } });
  // Starting the clip is a real change that rebuilds the menu, so it comes before the values to
  // compare with are taken.
  record(0);
  const before = [menu.readIdentity(), readTray().imageChanges];
  // Each round changes only the elapsed time, the audio level and the badge. The first two are
  // left out of the keys that decide on a rebuild, and the badge refreshes only the appearance,
  // where the image stays the same.
  for (let step = 1; step < 50; step++) {
    record(step);
    root.setMeeting({ audioLevel: step / 50 });
    root.setServers({ ...WORKSPACE, badge: step });
  }
  assert.deepEqual([menu.readIdentity(), readTray().imageChanges], before);
});

test("Windows: the balloon explains the first close, but not a minimise or a hide from the tray", async (t) => {
  const { root } = await setUpTray(t, "win32");
  const { id } = readTray();
  async function hideAndReveal(hide: () => void): Promise<boolean> {
    hide();
    await root.advanceTime(2001);
    assert.equal(root.window.isVisible(), false);
    // Read before the window is revealed; it also decides whether the balloon or the icon is
    // clicked to bring the window back.
    const hasBalloon = readTray().balloon !== undefined;
    if (hasBalloon) controls.tray.clickBalloon(id);
    else controls.tray.click(id);
    await root.advanceTime(0);
    assert.equal(root.isWindowInForeground(root.window), true);
    return hasBalloon;
  }
  // The order matters: the minimise and the hide from the menu come first, to show that they do
  // not use up the single balloon. The first close then gets it and the second does not.
  assert.equal(await hideAndReveal(() => root.window.minimize()), false);
  assert.equal(await hideAndReveal(() => menu.pick("toggleWindow")), false);
  assert.equal(await hideAndReveal(() => root.window.close()), true);
  assert.equal(await hideAndReveal(() => root.window.close()), false);
});
