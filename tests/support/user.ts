import type { Application } from "./application.ts";
import type { Page } from "./page.ts";

/** Page expression that lists the selected workspace's tab titles, with " *" after the active one. */
const TABS = `[...document.querySelectorAll(".workspace:not([hidden]) .tab")]
  .map((tab) => tab.innerText.trim() + (tab.dataset.active === "true" ? " *" : "")).join(", ")`;

/** Common user actions and checks. They keep working after the application restarts. */
export function createUser(application: Application) {
  const rootPage = () => application.page("index.html");

  const waitForMessageBox = () =>
    application.waitFor("a message box", async () => (await application.automation.messageBoxes.list())[0]);

  return {
    rootPage,
    waitForMessageBox,

    /** Waits for a visible page whose title contains `title`. */
    shownPage: (title: string) =>
      application.page((page) => page.window !== undefined && page.title.includes(title)),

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
      const page = await application.page(({ id, window }) => window !== undefined && !known.includes(id));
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
