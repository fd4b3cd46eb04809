/*
 * Drives the OS integrations through the shared store and reads back what they asked of a
 * simulated Electron. The platform and packaging are mocked for the tests that depend on them, so
 * the branches for macOS, Linux and Windows can run on one machine. The store outlives a single
 * test, so the tests set the values they rely on and undo their subscriptions.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { app, type BrowserWindow, dialog, type MessageBoxOptions, type WebContents } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { registerRootWindow } from "../../rootWindow/rootWindow.ts";
import type { Server } from "../../servers/server.shared.ts";
import { NO_SCREEN_SHARING, publishNativeScreenSharingState } from "../../state/live/captureState.ts";
import {
  isLaunchAtLoginEnabledAtom,
  setIsFlashFrameEnabled,
  setIsLaunchAtLoginEnabled,
} from "../../state/settings/settings.shared.ts";
import { lockRendererAtomWritesToPolicy } from "../../store/atomSync.shared.ts";
import { desktopStore, INITIAL_STATE, rootStateAtom } from "../../store/store.shared.ts";
import { mockProcess } from "../../testing/testProcess.ts";
import { recordObservedWorkspaceMediaState } from "../../workspaceContents/mediaOwnership.ts";
import { LaunchAtLogin } from "./launchAtLogin.ts";
import { dock, jumpList, meetingPowerSaveBlocker } from "./osIntegrations.ts";

const { readRequested } = controls.system;
const setServers = (...servers: Server[]) => desktopStore.set(rootStateAtom, { ...INITIAL_STATE, servers });
const setBadge = (badge: Server["badge"]) => setServers({ url: "https://a.palvix.test/", badge });
const isPreferred = () => desktopStore.get(isLaunchAtLoginEnabledAtom);

/**
 * The jump list and the login entry do nothing in an unpackaged build.
 */
function runPackaged(t: TestContext, changes: Parameters<typeof mockProcess>[1]): void {
  mockProcess(t, changes);
  t.mock.getter(app, "isPackaged", () => true);
}

/** Returns a function that simulates a start with the given saved preference. */
function prepareLogin(t: TestContext) {
  const login = new LaunchAtLogin();
  const stop = () => {
    login.tearDown();
    lockRendererAtomWritesToPolicy([]);
  };
  t.after(stop);
  return (preference: boolean, { isLocked = false } = {}) => {
    // Must come first. With the old subscription still active, setting the saved preference would
    // already change the OS entry.
    stop();
    setIsLaunchAtLoginEnabled(preference);
    if (isLocked) lockRendererAtomWritesToPolicy(["isLaunchAtLoginEnabled"]);
    login.setUp();
  };
}

test("macOS: the dock shows the badge, and bounces only when something becomes unread", (t) => {
  mockProcess(t, { platform: "darwin" });
  t.after(dock.tearDown);
  setIsFlashFrameEnabled(true);
  setBadge(2);
  dock.setUp();
  // The last column is the running total of bounces. The 2 was there before set-up, so it causes
  // none. The 3 follows an empty badge and causes the only one, and the dot merely replaces the 3.
  for (const [badge, text, bounces] of [
    [2, "2", 0],
    [undefined, "", 0],
    [3, "3", 1],
    ["•", "•", 1],
    [undefined, "", 1],
  ] as const) {
    setBadge(badge);
    assert.deepEqual([readRequested().dockBadge, readRequested().dockBounces.length], [text, bounces]);
  }
  setIsFlashFrameEnabled(false);
  setBadge(1);
  // The badge went from empty to 1, which would have bounced with the setting on.
  assert.equal(readRequested().dockBounces.length, 1);
});

test("Linux: the launcher counts a dot as one", (t) => {
  t.after(dock.tearDown);
  mockProcess(t, { platform: "linux" });
  dock.setUp();
  for (const [badge, count] of [
    ["•", 1],
    [12, 12],
    [undefined, 0],
  ] as const) {
    setBadge(badge);
    assert.equal(readRequested().badgeCount, count);
  }
});

test("Windows: the jump list has the first eight valid workspaces, each once, and ignores badges", (t) => {
  runPackaged(t, { platform: "win32" });
  t.after(jumpList.tearDown);
  // Twelve servers give ten distinct valid URLs: one is no web address and two share a workspace.
  // The limit then drops the last two.
  const servers = [
    { url: "file:///etc/", title: "Skipped" },
    { url: "https://a.palvix.test/", workspaceName: `R&D\n${"x".repeat(80)}` },
    { url: "https://b.palvix.test/", workspaceName: " ", title: "Title", workspaceUserId: 1 },
    { url: "https://b.palvix.test/", workspaceName: " ", title: "Title", workspaceUserId: 2 },
    ...Array.from({ length: 8 }, (_, index) => ({ url: `https://w${index}.palvix.test/` })),
  ];
  setServers(...servers);
  jumpList.setUp();
  const applied = readRequested().jumpList;
  const tasks = applied?.[0]?.items ?? [];
  assert.equal(tasks.length, 8);
  // The line break becomes a space, so "R&D " takes 4 of the 64 characters and leaves room for 60
  // of the 80 letters.
  assert.partialDeepStrictEqual(tasks.slice(0, 3), [
    { title: `Open R&D ${"x".repeat(60)}`, args: '"https://a.palvix.test/"', program: process.execPath },
    { title: "Open Title" },
    { title: "Open w0.palvix.test" },
  ]);
  setServers(...servers.map((server) => ({ ...server, badge: 1 })));
  // Compares identity, not content: a list that had been applied again would be a new object.
  assert.equal(readRequested().jumpList, applied);
  setServers();
  assert.equal(readRequested().jumpList, null);
});

test("Linux: the autostart entry wins at start-up unless the preference is locked", (t) => {
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), "appimage_extracted_")));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  // The AppImage's name holds a dollar sign, a percent sign and a line break, which need different
  // kinds of escaping.
  const [execPath, appImage] = [path.join(folder, "zorbel.bin"), path.join(folder, "$5 100%\n.AppImage")];
  for (const file of [execPath, appImage]) fs.writeFileSync(file, "");
  // Kept in a variable because a later step changes `APPDIR` to simulate another AppImage.
  const env = { XDG_CONFIG_HOME: folder, APPDIR: folder, APPIMAGE: appImage };
  runPackaged(t, { platform: "linux", env, execPath });
  const entry = path.join(folder, "autostart", "zorbel-desktop.desktop");
  const readExec = () => /^Exec=(.*)$/m.exec(fs.readFileSync(entry, "utf8"))?.[1];
  const start = prepareLogin(t);

  start(true);
  // No entry exists yet, so the OS says off and overrides the saved preference.
  assert.equal(isPreferred(), false);
  setIsLaunchAtLoginEnabled(true);
  // The dollar sign has two backslashes, one from the quoting and one from the string escaping.
  // The line break is written as a backslash and an "n".
  assert.equal(readExec(), String.raw`"${folder}/\\$5 100%%\n.AppImage" --start-hidden`);

  // An installed build inherits these variables when another AppImage starts it.
  env.APPDIR = fs.mkdtempSync(path.join(folder, ".mount_other-"));
  // With this executable next to "zorbel.bin", the entry should name the wrapper.
  fs.writeFileSync(path.join(folder, "zorbel"), "", { mode: 0o755 });
  // The user's sign-ins are encrypted with a key in this store.
  const store = "--password-store=kwallet6";
  mockProcess(t, { argv: [execPath, store, "--disable-gpu"] });
  start(false);
  // The entry from the previous step turns the preference on and is rewritten. Of the process's
  // own arguments only the password store is carried over, not "--disable-gpu".
  assert.deepEqual([isPreferred(), readExec()], [true, `"${folder}/zorbel" "${store}" --start-hidden`]);
  setIsLaunchAtLoginEnabled(false);
  assert.equal(fs.existsSync(entry), false);

  // The entry was just removed, so only the locked preference can bring it back.
  start(true, { isLocked: true });
  assert.equal(fs.existsSync(entry), true);
  start(false);
  assert.equal(isPreferred(), true, "without the lock, the entry wins again");

  setIsLaunchAtLoginEnabled(true);
  // The file already says "Hidden=false" further up, but one disabling line anywhere is enough.
  fs.appendFileSync(entry, "HIDDEN=TRUE \r\n");
  start(true);
  // Adopting "off" leaves the user's edited file in place.
  assert.deepEqual([isPreferred(), fs.existsSync(entry)], [false, true]);

  fs.rmSync(entry);
  // Reading a directory fails with an error other than ENOENT, so the state is unknown instead of
  // off.
  fs.mkdirSync(entry);
  start(true);
  assert.equal(isPreferred(), true, "an unreadable entry says nothing");
});

test("Windows: a login item with outdated arguments is adopted and repaired", (t) => {
  runPackaged(t, { platform: "win32" });
  // The executable counts as launching at login, but a lookup with the current arguments does not
  // find this item.
  app.setLoginItemSettings({ openAtLogin: true, args: ["--hidden"] });
  prepareLogin(t)(false);
  assert.deepEqual([isPreferred(), readRequested().loginItemArguments], [true, ["--start-hidden"]]);
  setIsLaunchAtLoginEnabled(false);
  assert.equal(app.getLoginItemSettings().executableWillLaunchAtLogin, false);
});

test("macOS: a login item that needs approval is explained once, and the preference stays on", async (t) => {
  runPackaged(t, { platform: "darwin" });
  const window = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isMinimized: () => false,
    isVisible: () => true,
  }) as unknown as BrowserWindow;
  registerRootWindow(window);
  t.after(() => window.emit("closed"));
  const shown: string[] = [];
  t.mock.method(dialog, "showMessageBox", async (_parent: BrowserWindow, { message }: MessageBoxOptions) => {
    shown.push(message);
    return { response: 0 };
  });
  controls.system.setStatusOfNewLoginItem("requires-approval");
  const start = prepareLogin(t);
  start(false);
  // Enables the setting twice, and both times the status asks for approval. Only the first may
  // open a dialog.
  for (const isEnabled of [true, false, true]) setIsLaunchAtLoginEnabled(isEnabled);
  // The dialog is opened without being awaited, so pending promises get a turn before the check.
  await nextTurn();
  assert.deepEqual(
    [shown, isPreferred()],
    [["Allow Zorbel in System Settings to launch it when you sign in."], true],
  );
});

test("one blocker keeps the display awake until both the meeting and the share have ended", () => {
  const page = { id: 1 } as WebContents;
  const share = (isSharing: boolean) => publishNativeScreenSharingState({ ...NO_SCREEN_SHARING, isSharing });
  meetingPowerSaveBlocker.setUp();
  // The numbers are the blockers held after each step. Meeting and share overlap without adding a
  // second one, and the end of the meeting keeps it because the share goes on. After `tearDown` a
  // new share has no effect.
  for (const [change, blockers] of [
    [() => recordObservedWorkspaceMediaState(page, { state: "meeting-active" }), 1],
    [() => share(true), 1],
    [() => recordObservedWorkspaceMediaState(page, { state: "meeting-inactive" }), 1],
    [() => share(false), 0],
    [() => share(true), 1],
    [meetingPowerSaveBlocker.tearDown, 0],
    [() => share(true), 0],
  ] as const) {
    change();
    assert.equal(controls.power.readBlockers().length, blockers);
  }
});
