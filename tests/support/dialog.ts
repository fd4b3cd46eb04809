import type { Application } from "./application.ts";
import type { Page } from "./page.ts";

/** On a busy machine, the page of the dialogs can take long to start. */
const DIALOG_WITHIN_MS = 60_000;

/**
 * Waits until `condition` is true in the page of the open modal dialog, and returns that page. Finds the page anew
 * each time, because it is replaced if it crashes or loads too slowly.
 */
export async function waitForDialog(
  application: Application,
  condition = `document.querySelector("[role$=dialog]") !== null`,
): Promise<Page> {
  const { automation, waitFor } = application;
  const findDialog = async () => {
    const page = (await automation.pages.list()).find(
      ({ url, window }) => url.endsWith("overlay.html") && window !== undefined,
    );
    return page && (await automation.pages.evaluate(page.id, condition)) ? page.id : undefined;
  };
  const id = await waitFor(`a dialog with ${condition}`, findDialog, { within: DIALOG_WITHIN_MS });
  return application.page({ id });
}
