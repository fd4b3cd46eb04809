/*
 * Gives tests one set of helpers for the account screens, all bound to the same page, which is
 * looked up once.
 */
import { assertAccessible } from "../accessibility.ts";
import type { Application } from "../application.ts";

/** Drives the sign-in and the set-up screen. */
export async function openAccountScreens(application: Application) {
  const page = await application.page("index.html");
  // JSON.stringify turns the text into a quoted literal, so quotes in it cannot break the
  // expression.
  const waitForText = (text: string) =>
    page.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);

  return {
    page,
    waitForText,
    clickButton: (text: string | RegExp) => page.click("button", { text }),
    chooseProvider: (provider: string) => page.click(`button[data-provider=${provider}]`),

    /** Waits until another sign-in can be started, and returns the notices that the screen shows then. */
    async readNoticesWhenIdle(): Promise<string[]> {
      // Notices are read after a provider button is enabled, so those of an unfinished attempt are
      // not returned.
      await page.waitFor(`document.querySelector("button[data-provider]:enabled") !== null`);
      return page.evaluate(
        `[...document.querySelectorAll(".auth-notice")].map(({ innerText }) => innerText)`,
      );
    },

    async waitForWorkspaceCount(count: number): Promise<void> {
      await page.waitFor(`document.querySelectorAll(".workspace-button").length === ${count}`);
    },

    async assertAccessibleInBothSchemes(): Promise<void> {
      for (const dark of [true, false]) {
        await application.automation.theme.set({ dark });
        // A text colour with red at 242 marks the dark scheme. Comparing with the flag makes both
        // passes wait for the switch before the check.
        await page.waitFor(`getComputedStyle(document.body).color.startsWith("rgb(242") === ${dark}`);
        await assertAccessible(page);
      }
    },
  };
}
