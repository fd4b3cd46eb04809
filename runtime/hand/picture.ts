/*
 * Command-line program that saves a picture of a running application's screen as a PNG file. It
 * finds the application's address, opens its screen page in a browser of its own, fits the view to
 * the size that the page reports, and writes the result.
 */
import { writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import { parseArgs } from "node:util";
import { getErrorMessage } from "../../src/lang/errors.shared.ts";
import { startBrowser, stopBrowsers } from "../engine/browser.ts";
import { createWebContents, pageControl } from "../engine/webContents.ts";
import { findRunningApplications } from "./address.ts";

const USAGE = `Writes a picture of the running application to a PNG file.

  node runtime/hand/picture.ts [--window TITLE_OR_ID] [--out FILE] [--address ADDRESS]

Without a window it shows the whole screen. Without an address it takes the application that was started last.`;

const OPTIONS = {
  window: { type: "string", default: "" },
  out: { type: "string", default: "picture.png" },
  address: { type: "string" },
  help: { type: "boolean" },
} as const;

const DISPLAY = { x: 0, y: 0, width: 1280, height: 800 };

/**
 * The first entry is taken as the newest. The others go to the error output, which keeps standard
 * output to the path of the file.
 */
function findNewestAddress(): string {
  const [newest, ...others] = findRunningApplications();
  if (!newest) throw new Error("No application is running on the stand-in. Start it with: npm start");
  for (const { name, process, address } of others) {
    console.error(`Also running: ${name} (process ${process}), --address ${address}`);
  }
  return newest.address;
}

/** A browser of this process opens the screen page, so that the application itself notices nothing. */
async function pictureScreen(url: string): Promise<Buffer> {
  // The host returns this variable through a function, so the assignment below changes what the
  // page is told about its bounds.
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
    // The page must be loaded first: `pictured` is evaluated inside it and gives the size to use.
    const size = (await contents.executeJavaScript("pictured")) as { width: number; height: number };
    bounds = { ...bounds, ...size };
    // Has to follow the new bounds and precede the picture, which would otherwise be taken at the
    // initial 1280 by 800.
    pageControl(contents).refresh();
    return await pageControl(contents).picture();
  } finally {
    await stopBrowsers();
  }
}

try {
  const { window, out, address, help } = parseArgs({ options: OPTIONS }).values;
  if (help) {
    console.log(USAGE);
  } else {
    // Encoding keeps a title with spaces or `&` in one parameter.
    const url = `${address ?? findNewestAddress()}?picture=${encodeURIComponent(window)}`;
    const file = resolve(out);
    // The picture is taken before the file is opened, so a failure there leaves an existing file
    // untouched.
    await writeFile(file, await pictureScreen(url));
    console.log(file);
  }
} catch (error) {
  console.error(getErrorMessage(error));
  process.exitCode = 1;
}
