import type { Application } from "./application.ts";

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
