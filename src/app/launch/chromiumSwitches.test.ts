/*
 * Exercises the two exported functions against Electron's real command line and reads back the
 * switches they append. Those switches, the captured log text and the environment variables belong
 * to the whole process, so one case would leak into the next. For that reason the switches and the
 * log are cleared after each test and also before each row of a table. The display server test
 * listens on a real socket, because the code under test checks the file type and not just the
 * path.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer } from "node:net";
import path from "node:path";
import { afterEach, test } from "node:test";
import { app, BaseWindow, View } from "electron";
import { runSettings } from "../../../runtime/settings.ts";
import { readBrowserArguments } from "../../../runtime/shell/application/commandLine.ts";
import { viewNode } from "../../../runtime/shell/windows/view.ts";
import { registerLoggerSink } from "../../logging/logger.shared.ts";
import { applyChromiumSwitches, chooseDisplayServer } from "./chromiumSwitches.ts";

let log = "";
registerLoggerSink({
  onLog(_level, _scope, values) {
    log += values.join(" ");
  },
});

function resetSwitches(): void {
  // Each argument has the form `--name=value`, while `removeSwitch` wants the bare name:
  // `--password-store=basic` becomes `password-store`.
  for (const given of readBrowserArguments()) app.commandLine.removeSwitch(given.slice(2).split("=")[0]!);
  log = "";
}

afterEach(resetSwitches);

test("forces X11 unless the Wayland socket exists", async (context) => {
  const folder = app.getPath("appData");
  const socket = createServer().listen(path.join(folder, "wayland-0"));
  context.after(() => socket.close());
  await once(socket, "listening");
  writeFileSync(path.join(folder, "plain-file"), "");

  // The first row shows that the display name is trimmed and joined to `XDG_RUNTIME_DIR`, the
  // second that an absolute path is used as it is. The last two rows separate a missing path from
  // one that exists but is an ordinary file.
  const cases: [sessionType: string, display: string, x11Because?: string][] = [
    ["wayland", " wayland-0 "],
    ["", path.join(folder, "wayland-0")],
    [" x11 ", "wayland-0", "x11-session"],
    ["wayland", " ", "no-wayland-display"],
    ["wayland", "wayland-1", "socket-not-found"],
    ["wayland", "plain-file", "socket-not-found"],
  ];
  for (const [XDG_SESSION_TYPE, WAYLAND_DISPLAY, reason] of cases) {
    resetSwitches();
    Object.assign(process.env, { XDG_SESSION_TYPE, WAYLAND_DISPLAY, XDG_RUNTIME_DIR: folder });
    // A relaunch is needed only where X11 is forced on a process that had already started on
    // Wayland. The ` x11 ` row therefore expects false although it forces X11 too.
    assert.equal(chooseDisplayServer([]), reason !== undefined && XDG_SESSION_TYPE === "wayland");
    assert.equal(app.commandLine.getSwitchValue("ozone-platform"), reason ? "x11" : "");
    assert.match(log, reason ? new RegExp(`Forcing X11 platform .*"${reason}"`) : /Using Wayland platform/);
  }
});

test("uses the secret service on every desktop but KDE, unless the user names a store", () => {
  const cases: [environment: object, given: string, store: string][] = [
    [{ XDG_CURRENT_DESKTOP: "sway" }, "", "gnome-libsecret"],
    [{ XDG_CURRENT_DESKTOP: "ubuntu:GNOME" }, "", "gnome-libsecret"],
    [{}, "kwallet6", "kwallet6"],
    [{ XDG_CURRENT_DESKTOP: "KDE" }, "", ""],
    [{ KDE_SESSION_VERSION: "6" }, "", ""],
  ];
  for (const [environment, given, store] of cases) {
    resetSwitches();
    // Both variables are cleared for every row, since either one alone counts as KDE and would
    // otherwise carry over from the previous row or the host desktop.
    delete process.env.XDG_CURRENT_DESKTOP;
    delete process.env.KDE_SESSION_VERSION;
    Object.assign(process.env, environment);
    if (given) app.commandLine.appendSwitch("password-store", given);
    applyChromiumSwitches([]);
    assert.equal(app.commandLine.getSwitchValue("password-store"), store);
  }
});

test("keeps the views beside the side bar when the system's language is Hebrew", (t) => {
  t.mock.property(runSettings(), "languages", ["he-IL"]);
  applyChromiumSwitches([]);
  const window = new BaseWindow({ show: false, frame: false });
  t.after(() => window.destroy());
  const view = new View();
  window.contentView.addChildView(view);
  // In a mirrored layout the 48 would be measured from the right edge of the window.
  view.setBounds({ x: 48, y: 0, width: 300, height: 200 });
  assert.equal(viewNode(view).getScreenBounds().x, window.getBounds().x + 48);
});

test("respects switches that were passed on the command line", (context) => {
  const disableAcceleration = context.mock.method(app, "disableHardwareAcceleration", () => {});
  app.commandLine.appendSwitch("disable-features", "Translate");
  app.commandLine.appendSwitch("password-store", "basic");
  applyChromiumSwitches(["--disable-gpu"]);
  assert.equal(chooseDisplayServer(["--ozone-platform=wayland"]), false);
  // Sorting makes the order of the calls irrelevant. The exact list also proves what is absent: no
  // `ozone-platform`, and none of the GPU performance switches.
  assert.deepEqual(readBrowserArguments().toSorted(), [
    "--disable-accelerated-2d-canvas",
    "--disable-features=Translate,HardwareMediaKeyHandling,MediaSessionService,ProcessPerSiteUpToMainFrameThreshold",
    "--disable-gpu",
    "--force-ui-direction=ltr",
    "--password-store=basic",
  ]);
  assert.equal(disableAcceleration.mock.callCount(), 1);
});
