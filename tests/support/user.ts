import type { Application } from "./application.ts";

/** The tabs of the workspace that is shown, the active one marked. */
const TABS = `[...document.querySelectorAll(".workspace:not([hidden]) .tab")]
  .map((tab) => tab.innerText.trim() + (tab.dataset.active === "true" ? " *" : "")).join(", ")`;

/** What somebody in front of the window looks for and does, again and again. It lasts over restarts. */
export function createUser(application: Application) {
  const rootPage = () => application.page("index.html");

  const readQuestion = () =>
    application.waitFor("a question", async () => (await application.automation.messageBoxes.list())[0]);

  return {
    rootPage,
    readQuestion,

    /** The workspace's page that can be seen, once it shows this title. */
    shownPage: (title: string) =>
      application.page((page) => page.window !== undefined && page.title.includes(title)),

    /** "Inbox, Chats *" */
    async waitForTabs(tabs: string): Promise<void> {
      await (await rootPage()).waitFor(`${TABS} === ${JSON.stringify(tabs)}`);
    },

    /** Gives what the box asked. Without a button it is left by the Escape key. */
    async answer(button?: string): Promise<string> {
      const { id, message } = await readQuestion();
      await application.automation.messageBoxes.answer(id, { button });
      return message;
    },

    /** From the menu of something in the window's own bars. */
    async pickFromMenuOf(selector: string, item: string, text?: string): Promise<void> {
      await (await rootPage()).click(selector, { text, button: "right" });
      await application.waitFor("a menu", () => application.automation.menus.readOpen());
      await application.automation.menus.pick("open", item);
    },
  };
}
