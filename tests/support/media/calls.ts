import type { Application } from "../application.ts";
import type { Page } from "../page.ts";

/** Waits for the page of an accepted call, until it shows this state: "Your microphone is on". */
export async function waitForCall(application: Application, state: string): Promise<Page> {
  const page = await application.shownPage("autojoin");
  await page.waitFor(`document.querySelector("#call-state")?.textContent === ${JSON.stringify(state)}`);
  return page;
}
