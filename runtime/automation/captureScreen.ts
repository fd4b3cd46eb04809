// The child process of `takePicture`: `node captureScreen.ts URL FILE`. Opens the screen page in a separate
// Chromium, so that taking a screenshot does not affect the application.
import { writeFile } from "node:fs/promises";
import { getErrorMessage } from "../../src/lang/errors.shared.ts";
import { startBrowser, stopBrowsers } from "../engine/browser/browser.ts";
import { keepProcess } from "../engine/browser/keepProcess.ts";
import { createWebContents, pageControl } from "../engine/pages/webContents.ts";

async function captureScreen(url: string, file: string): Promise<void> {
  let bounds = { x: 0, y: 0, width: 1280, height: 800 };
  const host = {
    getScreenBounds: () => bounds,
    isShown: () => true,
    isFocused: () => false,
    takeFocus() {},
    requestFocus() {},
    focusWithinWindow() {},
    closeRequestedByPage() {},
    boundsRequestedByPage() {},
  };
  await startBrowser();
  try {
    const contents = createWebContents({ host });
    await contents.loadURL(url);
    // The screen page resolves this global with the size of the screenshot once it has drawn everything.
    const size = (await contents.executeJavaScript("pictured")) as { width: number; height: number };
    bounds = { ...bounds, ...size };
    pageControl(contents).refresh();
    await writeFile(file, await pageControl(contents).picture());
  } finally {
    await stopBrowsers();
  }
}

const [url, file] = process.argv.slice(2) as [string, string];
keepProcess(captureScreen(url, file)).catch((error) => {
  console.error(getErrorMessage(error));
  process.exitCode = 1;
});
