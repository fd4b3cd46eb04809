import type { Application, StartOptions } from "./application.ts";
import { openPlayground } from "./playground.ts";
import { startSignedIn } from "./signedIn.ts";
import { createUser } from "./user.ts";

/** A busy machine can need more than the 3 s that the pill has to appear. */
const PATIENT = "3000:30000";

/** On a busy machine, the overlay can need the 10 s after which its page is replaced, and as long again. */
const PICKER_WITHIN_MS = 60_000;

/** Drives the picker of screens and windows, and the floating controls of a capture. */
export function createCaptureDriver(application: Application) {
  const { automation, waitFor } = application;
  const readPill = async () =>
    (await automation.windows.list()).find(({ looks }) => looks.title === "Capture controls");

  return {
    /** Waits until the picker shows previews, and returns its page, which is replaced if it crashes. */
    async waitForPicker() {
      const findPicker = async () => {
        const page = (await automation.pages.list()).find(({ url }) => url.endsWith("overlay.html"));
        if (page?.window === undefined) return undefined;
        const hasPreviews = await automation.pages.evaluate(
          page.id,
          `document.querySelector(".source img") !== null`,
        );
        return hasPreviews ? page.id : undefined;
      };
      const id = await waitFor("the picker with previews", findPicker, { within: PICKER_WITHIN_MS });
      return application.page({ id });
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
export async function startCapturing({ delays = [], ...options }: StartOptions) {
  const application = await startSignedIn({ ...options, delays: [PATIENT, ...delays] });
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
