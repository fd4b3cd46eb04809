import type { Application, StartOptions } from "../application.ts";
import { waitForDialog } from "../dialog.ts";
import { openPlayground } from "../playground.ts";
import { startSignedIn } from "../signedIn.ts";
import { createUser } from "../user.ts";

/** The picker takes input half a second after it has preselected a source. */
const PICKER_TAKES_INPUT = `(() => {
  const sources = document.querySelector(".sources:has(img)");
  if (!sources) return false;
  sources.shownAt ??= performance.now();
  return performance.now() - sources.shownAt > 600;
})()`;

/** Drives the picker of screens and windows, and the floating controls of a capture. */
export function createCaptureDriver(application: Application) {
  const { automation, waitFor } = application;
  const readPill = async () =>
    (await automation.windows.list()).find(({ looks }) => looks.title === "Capture controls");

  return {
    /** Waits until the picker shows previews and takes input. */
    async waitForPicker() {
      // On a busy machine, the previews can take as long again as the picker itself.
      await waitForDialog(application);
      return waitForDialog(application, PICKER_TAKES_INPUT);
    },
    async waitForPill() {
      const pill = await application.page("capture-pill.html");
      const window = await waitFor("the pill", async () => {
        const found = await readPill();
        return found?.visible && found;
      });
      return { pill, window };
    },
    waitForPillToGo: () => waitFor("the pill to go", async () => !(await readPill())?.visible),
    readPill,
  };
}

/** Starts the signed-in application with the playground in front, to share the screen or record clips. */
export async function startCapturing(options: StartOptions) {
  const application = await startSignedIn(options);
  const { automation, waitFor } = application;
  const playground = await openPlayground(application);

  return {
    application,
    automation,
    waitFor,
    playground,
    user: createUser(application),
    ...createCaptureDriver(application),
  };
}
