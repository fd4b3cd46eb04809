import assert from "node:assert/strict";
import type { Application, PageMatch } from "./application.ts";
import type { Page } from "./page.ts";

/** Page expression that lists the selected workspace's tab titles, with " *" after the active one. */
const TABS = `[...document.querySelectorAll(".workspace:not([hidden]) .tab")]
  .map((tab) => tab.innerText.trim() + (tab.dataset.active === "true" ? " *" : "")).join(", ")`;

/** Common user actions and checks. They keep working after the application restarts. */
export function createUser(application: Application) {
  const rootPage = () => application.page("index.html");
  const shownPage = (match: PageMatch) => application.shownPage(match);

  async function waitForMessageBox() {
    const findBox = async () => (await application.automation.messageBoxes.list())[0];
    const box = await application.waitFor("a message box", findBox);
    assert.ok(!box.blocksMainProcess, `"${box.message}" would block the main process on macOS`);
    return box;
  }

  return {
    rootPage,
    waitForMessageBox,

    shownPage,

    /** Selects the workspace whose name starts with `name` in the side bar, and waits until it is shown. */
    async selectWorkspace(name: string): Promise<Page> {
      await (await rootPage()).click(`.side-bar [aria-label^="${name}"]`);
      return shownPage(name);
    },

    /**
     * Waits until the tab bar matches `tabs`, for example "Inbox, Chats *" (the star marks the active tab).
     */
    async waitForTabs(tabs: string): Promise<void> {
      await (await rootPage()).waitFor(`${TABS} === ${JSON.stringify(tabs)}`);
    },

    /** Returns the selected workspace's tabs in the form that `waitForTabs` takes. */
    readTabs: async () => (await rootPage()).evaluate<string>(TABS),

    /** Opens a new tab in the selected workspace, and one of the web app's modules in it. */
    async openTab(module: string): Promise<Page> {
      const known = (await application.automation.pages.list()).map(({ id }) => id);
      await (await rootPage()).click('button[aria-label="New tab"]');
      const page = await application.shownPage(({ id }) => !known.includes(id));
      await page.click("a", { text: new RegExp(`^${module}`) });
      return page;
    },

    /** Waits for a message box, clicks `button` (Escape if omitted) and returns the box's message. */
    async answer(button?: string): Promise<string> {
      const { id, message } = await waitForMessageBox();
      await application.automation.messageBoxes.answer(id, { button });
      return message;
    },

    /** Right-clicks an element of the root page and picks `item` from its context menu. */
    async pickFromMenuOf(selector: string, item: string, text?: string): Promise<void> {
      await (await rootPage()).click(selector, { text, button: "right" });
      await application.waitFor("the context menu", () => application.automation.menus.readOpen());
      await application.automation.menus.pick("open", item);
    },
  };
}
