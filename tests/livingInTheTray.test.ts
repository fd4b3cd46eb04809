/*
 * Follows the application through the times when it runs without a visible window: started hidden
 * at login, closed to the tray or dock, shown again and finally quit. The tests share one service
 * and a single workspace, but each starts an application of its own on a different platform.
 * `watchRootWindow` supplies the window's state, and menu drivers pick items from the tray, window
 * or application menu. What the application asked of the system, such as badges or login items, is
 * read back through automation.
 */
import assert from "node:assert/strict";
import { cpSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { fileURLToPath } from "node:url";
import { startService } from "../service/service.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { createLinuxSession } from "../src/testing/nativePrograms/testLinuxSession.ts";
import { Application, startApplication } from "./support/application.ts";
import { createMenuDriver } from "./support/menus.ts";
import { watchRootWindow } from "./support/rootWindow.ts";
import { createSignedInProfile, startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const service = await startService();
after(() => service.stop());
const servers = WORKSPACE_SERVERS.slice(0, 1);

test("Windows, packaged: a login start stays in the tray, with a jump list and a login item", async () => {
  const { appData, environment, network } = await createSignedInProfile(service, servers);
  // The packaged application looks for its profile under `Zorbel`, so the prepared one is moved
  // there before the start; left in place, its sign-in would be missed.
  renameSync(environment.ZORBEL_DEV_USER_DATA, join(appData, "Zorbel"));
  const resourcesPath = join(appData, "resources");
  const images = fileURLToPath(new URL("../images/tray/win32", import.meta.url));
  cpSync(images, join(resourcesPath, "tray"), { recursive: true });
  await using application = await startApplication({
    platform: "win32",
    packaged: true,
    arguments: ["--start-hidden"],
    appData,
    network,
    resourcesPath,
  });
  const { automation, waitFor } = application;
  const { readWindow, waitForWindow } = watchRootWindow(application);
  await application.waitForOutput(/initialization completed/);
  const { id, visible } = await readWindow();
  const tray = (await automation.tray.list())[0]!;
  assert.deepEqual([visible, tray.image.startsWith("data:image/png")], [false, true]);
  const { jumpList } = await automation.system.readRequested();
  // The quotes keep the URL a single argument when Windows passes the string on as a command line.
  assert.equal(jumpList?.[0]?.items?.[0]?.args, `"${servers[0]!.url}"`);

  await automation.tray.click(tray.id);
  await waitForWindow({ visible: true, focused: true });
  await createMenuDriver(application, { window: id }).pick("launchAtLogin");
  // The login item carries the same flag that this test started with, so a later login start also
  // stays in the tray.
  assert.deepEqual((await automation.system.readRequested()).loginItemArguments, ["--start-hidden"]);

  await automation.windows.close(id);
  await waitForWindow({ visible: false });
  await waitFor("the balloon", async () => (await automation.tray.list())[0]?.balloon);
  await createMenuDriver(application, { tray: tray.id }).pick("quit");
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});

test("Linux: a login start stays hidden only if the desktop has a tray, and a second start shows the window", async (t) => {
  const session = createLinuxSession();
  t.after(session.remove);
  await using application = new Application({
    platform: { wayland: true },
    arguments: ["--start-hidden", "--ozone-platform=wayland"],
    environment: { PATH: session.PATH },
    delays: ["10000:500:revealWindowWithoutTray"],
  });
  const profile = join(application.appData, "Zorbel (development)");
  mkdirSync(profile);
  // The setting has to be on disk before the first start, hence the separate steps of constructing
  // and starting the application.
  writeFileSync(join(profile, "overridden-settings.json"), '{"isTrayIconEnabled":true}');
  const { readWindow, waitForWindow } = watchRootWindow(application);
  await application.start();
  await waitForWindow({ visible: true });
  await application.quit();

  // Profile and start options stay the same for the restart, so the tray is the only difference
  // between a window that shows and one that stays hidden.
  session.addTray();
  await application.restart();
  await application.waitForOutput(/initialization completed/);
  // Meaningful only after initialization: before that, a hidden window might just not have been
  // shown yet.
  assert.equal((await readWindow()).visible, false);
  await application.startSecondInstance();
  await waitForWindow({ visible: true });
});

test("macOS: the dock and the tray show the badge, and the display stays awake in a call", async () => {
  const application = await startSignedIn({ platform: "darwin", service, setsBadges: true }, servers);
  const { automation, waitFor } = application;
  const { readWindow, waitForWindow } = watchRootWindow(application);
  const menu = createMenuDriver(application, "application");
  const page = await createUser(application).shownPage(servers[0]!.workspaceName!);
  await page.waitFor("document.documentElement.dataset.zorbelAppRendered");

  await page.evaluate("Zorbel.setBadge(42)");
  // `waitFor` hands back the value that ended the wait, so `tray` is the entry titled 42, and its
  // id serves for the tray menu below.
  const tray = await waitFor("the badge", async () =>
    (await automation.tray.list()).find(({ title }) => title === "42"),
  );
  assert.equal((await automation.system.readRequested()).dockBadge, "42");

  const waitForBlockers = (count: number) =>
    waitFor(`${count} blockers`, async () => (await automation.power.readBlockers()).length === count);
  await page.evaluate("Zorbel.setMeetingActive(true)");
  await waitForBlockers(1);
  await page.evaluate("Zorbel.setMeetingActive(false)");
  await waitForBlockers(0);

  await application.press("Meta+w");
  await waitForWindow({ visible: false });
  await createMenuDriver(application, { tray: tray.id }).pick("meetingDetectionSettings");
  await waitForWindow({ visible: true });
  // A disabled `about` item stands for an open dialog here, and is checked again after the window
  // is hidden.
  await menu.waitForItem("about", { enabled: false });
  await automation.windows.close((await readWindow()).id);
  await waitForWindow({ visible: false });
  // The dialog is still open.
  await menu.waitForItem("about", { enabled: false });
  // Quitting has to work with the window hidden and the dialog still unanswered.
  await application.press("Meta+q");
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});
