/*
 * Command-line tool that saves a PNG of an application that is already running, or of one started
 * only for the picture. `run` parses the options and picks one of two ways. Normally
 * `pictureScreen` loads the application's screen page in a browser of this process and takes a
 * picture of that page. With `--start`, `pictureNewApplication` starts a service and an
 * application, and the application writes the file itself. Both end with the file's path on
 * stdout, while notes and errors go to stderr.
 */
import { writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import { parseArgs } from "node:util";
import { getErrorMessage } from "../../src/lang/errors.shared.ts";
import { startBrowser, stopBrowsers } from "../engine/browser.ts";
import { keepProcess } from "../engine/keepProcess.ts";
import { createWebContents, pageControl } from "../engine/webContents.ts";
import { findRunningApplications } from "./runningApplications.ts";

const USAGE = `Writes a picture of the running application to a PNG file.

  npm run picture -- [--window TITLE_OR_ID] [--out FILE] [--address ADDRESS | --start]

Without a window it shows the whole screen. Without an address it takes the application that was started last;
with --start, the built one is started on empty data for this picture alone.`;

const OPTIONS = {
  window: { type: "string", default: "" },
  out: { type: "string", default: "picture.png" },
  address: { type: "string" },
  start: { type: "boolean" },
  help: { type: "boolean" },
} as const;

const DISPLAY = { x: 0, y: 0, width: 1280, height: 800 };

function findNewestAddress(): string {
  // The records come sorted newest first, so the first one is the application that was started
  // last.
  const [newest, ...others] = findRunningApplications();
  if (!newest) throw new Error("No application is running on the stand-in. Start it with: npm start");
  for (const { name, process, address } of others) {
    console.error(`Also running: ${name} (process ${process}), --address ${address}`);
  }
  return newest.address;
}

/** A browser of this process opens the screen page, so that the application itself notices nothing. */
async function pictureScreen(url: string): Promise<Buffer> {
  // `getScreenBounds` reads this variable on every call, so assigning it later changes the bounds
  // without a new host.
  let bounds = DISPLAY;
  const host = {
    getScreenBounds: () => bounds,
    isShown: () => true,
    isFocused: () => false,
    takeFocus() {},
    closeRequestedByPage() {},
  };
  await startBrowser();
  try {
    const contents = createWebContents({ host });
    await contents.loadURL(url);
    const size = (await contents.executeJavaScript("pictured")) as { width: number; height: number };
    // The page's own size replaces the default one and the position stays: 1440 by 900 gives `{ x:
    // 0, y: 0, width: 1440, height: 900 }`. This has to happen before the refresh and the picture.
    bounds = { ...bounds, ...size };
    pageControl(contents).refresh();
    return await pageControl(contents).picture();
  } finally {
    await stopBrowsers();
  }
}

async function pictureNewApplication(file: string, window: string): Promise<void> {
  // Imported here so that the test support and the service are loaded only for `--start`.
  const { startApplication } = await import("../../tests/support/application.ts");
  const { startService } = await import("../../service/service.ts");
  const { network, stop } = await startService();
  try {
    // `await using` disposes of the application when the `try` block ends, which is before
    // `finally` stops the service it depends on.
    await using application = await startApplication({ network });
    await application.waitFor("a window whose pages have loaded", async () => {
      // `every` is true for an empty list, so the length check keeps the wait going until a window
      // exists.
      const shown = (await application.automation.pages.list()).filter((page) => page.window !== undefined);
      return shown.length > 0 && shown.every((page) => !page.loading);
    });
    await application.picture(file, window);
  } finally {
    await stop();
  }
}

async function run(): Promise<void> {
  const { window, out, address, start, help } = parseArgs({ options: OPTIONS }).values;
  if (help) return console.log(USAGE);
  const file = resolve(out);
  // `--start` wins if `--address` is given too.
  if (start) await pictureNewApplication(file, window);
  else {
    // A title may contain characters that are special in a URL: `A & B` becomes `A%20%26%20B`.
    const url = `${address ?? findNewestAddress()}?picture=${encodeURIComponent(window)}`;
    await writeFile(file, await pictureScreen(url));
  }
  console.log(file);
}

keepProcess(run()).catch((error) => {
  console.error(getErrorMessage(error));
  process.exitCode = 1;
});
