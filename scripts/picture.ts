/*
 * Saves a screenshot from the command line, either of an application that is already running or,
 * with --start, of one launched for this picture alone. Standard output carries just the path of
 * the finished file or the usage text, while notes and errors go to standard error.
 */
import { resolve } from "node:path";
import { parseArgs } from "node:util";
import { findRunningApplications } from "../runtime/automation/runningApplications.ts";
import { takePicture } from "../runtime/automation/takePicture.ts";
import { getErrorMessage } from "../src/lang/errors.shared.ts";

const USAGE = `Saves a screenshot of Zorbel running on the stand-in as a PNG file.

  npm run picture -- [--window TITLE_OR_ID] [--out FILE] [--address URL | --start]

  --window   Capture one window instead of the whole screen.
  --out      The file to write. Defaults to picture.png.
  --address  The URL that npm start printed. Defaults to the instance that was started last.
  --start    Start the application in dist/ with an empty profile, just for this screenshot.`;

const OPTIONS = {
  window: { type: "string", default: "" },
  out: { type: "string", default: "picture.png" },
  address: { type: "string" },
  start: { type: "boolean" },
  help: { type: "boolean" },
} as const;

function findNewestAddress(): string {
  // Relies on findRunningApplications listing the newest first.
  const [newest, ...others] = findRunningApplications();
  if (!newest) throw new Error("No application is running on the stand-in. Start it with: npm start");
  for (const { name, process, address } of others) {
    console.error(`Also running: ${name} (process ${process}), --address ${address}`);
  }
  return newest.address;
}

async function captureNewApplication(file: string, window: string): Promise<void> {
  // Imported here so that the test support and the service are loaded only for --start.
  const { startApplication } = await import("../tests/support/application.ts");
  const { startService } = await import("../service/service.ts");
  const { network, stop } = await startService();
  try {
    // `await using` disposes of the application when the try block ends, before `finally` stops
    // the service it talks to.
    await using application = await startApplication({ network });
    await application.waitFor("a window whose pages have loaded", async () => {
      const shown = (await application.automation.pages.list()).filter((page) => page.window !== undefined);
      // The length check matters because every() is true for an empty list, which would end the
      // wait before a window appears.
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
  // --start wins if --address is given as well.
  if (start) await captureNewApplication(file, window);
  else await takePicture(address ?? findNewestAddress(), file, window);
  console.log(file);
}

try {
  await run();
} catch (error) {
  console.error(getErrorMessage(error));
  // Setting the exit code instead of calling process.exit lets pending output and cleanup finish.
  process.exitCode = 1;
}
