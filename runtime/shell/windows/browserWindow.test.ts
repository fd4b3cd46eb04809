/*
 * Checks `BrowserWindow` from the outside, by running scripts in a test application and comparing
 * the lines they print. Each test joins the shared helpers in `common` with its own script, starts
 * an application with it and reads the output. The order of the printed lines is therefore part of
 * what is checked.
 */
import assert from "node:assert/strict";
import { suite, test } from "node:test";
import { createTestApplication, readLines } from "../testApplication.ts";

/**
 * Source text that runs inside the test application, where `electron`, `app`, `print` and
 * `BrowserWindow` must be in scope. `runAndExit` prints the stack of an error and exits in either
 * case, so a failing script shows up as unexpected lines instead of hanging. `later` gives changes
 * 150 ms to reach a page where the script has no event to wait for.
 */
const common = `
  const { WebContentsView, nativeImage, webContents } = electron;
  const page = (body) => "data:text/html," + encodeURIComponent(body);
  const later = () => new Promise((resolve) => setTimeout(resolve, 150));
  const readState = async (contents) => (await contents.executeJavaScript(
    "[innerWidth, innerHeight, document.visibilityState, document.hasFocus()].join(' ')"));
  const runAndExit = (work) => app.whenReady().then(work).catch((error) => print(error.stack)).finally(() => app.exit());
`;

// The tests can run side by side because each creates its own application. The dark theme set in
// one, or the window counts printed by another, would otherwise interfere.
suite("BrowserWindow", { concurrency: true }, () => {
  test("emits 'ready-to-show' and passes size, focus, visibility and theme on to its page", async (context) => {
    // The window starts hidden because 'ready-to-show' is emitted only for a window that is not
    // visible. The listener is added before `loadURL`, since the event could otherwise pass
    // unnoticed during loading. Without a frame, the page's inner size equals the window's size.
    const script = `${common} runAndExit(async () => {
      const window = new BrowserWindow({ show: false, width: 640, height: 480, frame: false });
      const ready = new Promise((resolve) => window.once("ready-to-show", resolve));
      await window.loadURL(page("<title>Page</title><h1>Hello</h1>"));
      await ready;
      print(window.isVisible(), await readState(window.webContents));
      window.show();
      window.setBounds({ width: 800, height: 500 });
      await later();
      print(window.getTitle(), await readState(window.webContents));
      window.minimize();
      await later();
      print(await readState(window.webContents));
      electron.nativeTheme.themeSource = "dark";
      await new Promise((resolve) => electron.nativeTheme.once("updated", resolve));
      print(await window.webContents.executeJavaScript("matchMedia('(prefers-color-scheme: dark)').matches"));
    });`;
    // Showing the window makes the page visible and focused, and resizing changes its inner size
    // to 800 by 500. Minimising hides the page and takes its focus, but keeps that size.
    assert.deepEqual(await readLines(createTestApplication(context, script).start()), [
      "false 640 480 hidden false",
      "Page 800 500 visible true",
      "800 500 hidden false",
      "true",
    ]);
  });

  test("passes bounds, visibility and focus on to embedded views", async (context) => {
    // `focusOnNavigation: false` keeps the views from taking focus as they load, so the window's
    // own page still has it at the first print. The width of 300.7 checks that a fraction is
    // dropped, as the pages report 300.
    const script = `${common} runAndExit(async () => {
      const window = new BrowserWindow({ width: 640, height: 480, frame: false });
      const views = [1, 2].map(() => new WebContentsView({ webPreferences: { focusOnNavigation: false } }));
      for (const view of views) {
        window.contentView.addChildView(view);
        view.setBounds({ x: 10, y: 20, width: 300.7, height: 200 });
      }
      const all = [window, ...views].map(({ webContents }) => webContents);
      await Promise.all(all.map((contents) => contents.loadURL(page("x"))));
      print(all.map((contents) => contents.isFocused()));
      views[0].webContents.focus();
      views[1].setVisible(false);
      await later();
      print(all.map((contents) => contents.isFocused()), webContents.getFocusedWebContents() === all[1]);
      print(await readState(all[1]), "/", await readState(all[2]));
      print(all.map((contents) => BrowserWindow.fromWebContents(contents)?.id));
      window.contentView.removeChildView(views[0]);
      await later();
      print(all.map((contents) => contents.isFocused()), BrowserWindow.fromWebContents(all[1])?.id, await readState(all[1]));
    });`;
    // The lists are in the order window, first view, second view. Hiding the second view keeps its
    // size. Removing the focused first view leaves no page focused, yet `fromWebContents` still
    // finds window 1 for it.
    assert.deepEqual(await readLines(createTestApplication(context, script).start()), [
      "true,false,false",
      "false,true,false true",
      "300 200 visible true / 300 200 hidden false",
      "1,1,1",
      "false,false,false 1 300 200 hidden false",
    ]);
  });

  test("closes without a 'close' event when its page is closed", async (context) => {
    // The listeners are removed because no window is open between the two rounds. Each round waits
    // for 'closed' and not for the result of `end`, whose page goes away during the call.
    const script = `${common} runAndExit(async () => {
      app.removeAllListeners("window-all-closed");
      for (const end of [(window) => window.webContents.executeJavaScript("close()"), (window) => window.webContents.close()]) {
        const window = new BrowserWindow();
        window.on("close", () => print("asked"));
        const closed = new Promise((resolve) => window.once("closed", resolve));
        await window.loadURL(page("x"));
        void end(window);
        await closed;
        print("closed", BrowserWindow.getAllWindows().length, webContents.getAllWebContents().length);
      }
    });`;
    const lines = await readLines(createTestApplication(context, script).start());
    // A 'close' event would add the line "asked". The zeros show that neither the window nor its
    // page is still listed once 'closed' has fired.
    assert.deepEqual(lines, ["closed 0 0", "closed 0 0"]);
  });

  test("renders PNG and JPEG images encoded by nativeImage", async (context) => {
    // The canvas is 40 wide with its first 25 columns painted, so x = 5 samples the colour
    // (#c04010 is 192, 64, 16) and x = 35 the unpainted part. JPEG has no transparency, so that
    // part must come back as opaque black, while for PNG it is not compared. The tolerance of 6
    // per channel allows for lossy compression.
    const script = `${common} runAndExit(async () => {
      const window = new BrowserWindow({ show: false });
      await window.loadURL(page("<canvas width=40 height=20></canvas>"));
      const draw = (code) => window.webContents.executeJavaScript(
        "(async () => { const canvas = document.querySelector('canvas'); const context = canvas.getContext('2d');" + code + "})()");
      const png = await draw("context.fillStyle = '#c04010'; context.fillRect(0, 0, 25, 20); return canvas.toDataURL();");
      const image = nativeImage.createFromDataURL(png);
      const read = (url) => draw("const image = new Image(); image.src = '" + url + "'; await image.decode();" +
        "context.drawImage(image, 0, 0); const at = (x) => [...context.getImageData(x, 10, 1, 1).data];" +
        "return [image.width, image.height, at(5), at(35)];");
      for (const [type, bytes] of [["png", image.toPNG()], ["jpeg", image.toJPEG(95)]]) {
        const [width, height, left, right] = await read("data:image/" + type + ";base64," + bytes.toString("base64"));
        const near = (color, wanted) => color.every((value, i) => Math.abs(value - wanted[i]) <= 6);
        print(type, width, height, near(left, [192, 64, 16, 255]), type === "png" || near(right, [0, 0, 0, 255]));
      }
    });`;
    const lines = await readLines(createTestApplication(context, script).start());
    assert.deepEqual(lines, ["png 40 20 true true", "jpeg 40 20 true true"]);
  });
});
