import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after } from "node:test";
import { writeUpdateClientSettings } from "../../service/updates/installation.ts";
import type { Application } from "./application.ts";
import { waitForDialog } from "./dialog.ts";
import { createUser } from "./user.ts";

/** Creates a resources folder for an application that can update. */
export function createUpdateResources(): string {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-resources-"));
  after(() => rmSync(folder, { recursive: true, force: true }));
  writeUpdateClientSettings(folder);
  return folder;
}

/** Adds the update menu items and the update dialog to the common user actions. */
export function createUpdatingUser(application: Application) {
  const user = createUser(application);
  const findOverlay = async () =>
    (await application.automation.pages.list()).find(
      ({ url, window }) => url.includes("overlay.html") && window !== undefined,
    );

  /** Outside macOS the menu bar belongs to the window. */
  async function findMenuBar() {
    const [window] = await application.automation.windows.list();
    const owner = { window: window!.id };
    return (await application.automation.menus.read(owner)).length > 0 ? owner : "application";
  }

  return {
    ...user,
    waitForDialog: (text: RegExp) => waitForDialog(application, `${text}.test(document.body.innerText)`),
    isDialogShown: async () => (await findOverlay()) !== undefined,
    waitForDialogToClose: () =>
      application.waitFor("the dialog to close", async () => !(await findOverlay())),

    async clickInDialog(button: string): Promise<void> {
      await (await waitForDialog(application)).click("button", { text: button });
    },

    readMenuBar: async () => JSON.stringify(await application.automation.menus.read(await findMenuBar())),

    /** Waits until the menu bar has the item and it is enabled. */
    async pickFromMenu(label: string): Promise<void> {
      const pick = async () => application.automation.menus.pick(await findMenuBar(), label).then(() => true);
      await application.waitFor(`the menu item "${label}"`, () => pick().catch(() => false));
    },

    /** Answers a message box, and returns its message and detail. */
    async readAndAnswer(button?: string): Promise<string> {
      const { detail } = await user.waitForMessageBox();
      return `${await user.answer(button)} ${detail}`.trim();
    },
  };
}
