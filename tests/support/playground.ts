import type { Application } from "./application.ts";
import type { ClickOptions, Page } from "./page.ts";

/** Drives the playground's controls by id. The ids are in service/pages/playground/. */
interface Controls {
  /** Clicks as the user would. */
  click(id: string): Promise<void>;
  /** Calls the element's `click()`, which is no user gesture. */
  clickByScript(id: string): Promise<void>;
  /** Waits until the control shows a result that matches, and returns it. */
  result(id: string, expected?: RegExp): Promise<string>;
}

export interface Playground extends Controls {
  readonly page: Page;
  /** The same controls in the embedded frame of another site. */
  readonly frame: Controls;
  click(id: string, options?: ClickOptions): Promise<void>;
}

/** Shows the playground in a workspace page, by default the visible one. Leaves the page without a gesture. */
export async function openPlayground(application: Application, given?: Page): Promise<Playground> {
  const { automation, waitFor } = application;
  const page = given ?? (await application.shownPage(/^https:/));
  await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
  await page.evaluate(`document.querySelector('.side a[href="/playground"]').click()`);
  await page.waitFor(`document.querySelector(".playground") !== null`);

  const waitForResult =
    (read: (id: string) => Promise<string>) =>
    (id: string, expected = /./) => {
      let shown = "";
      const probe = async () => {
        shown = await read(id);
        return expected.test(shown) && shown;
      };
      return waitFor(() => `the result ${expected} of ${id}, which shows "${shown}"`, probe);
    };

  /** Resolves to null if the frame does not answer, as happens while it loads. */
  const askFrame = <T>(command: string, id: string) =>
    page.evaluate<T>(`new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data }) => resolve(data);
      setTimeout(resolve, 300, null);
      frames[0].postMessage(${JSON.stringify({ command, id })}, "*", [port2]);
    })`);
  const locateInFrame = (id: string) =>
    waitFor(`${id} in the frame`, () => askFrame<{ x: number; y: number } | null>("locate", id));

  return {
    page,
    click: (id, options) => page.click(`#${id}`, options),
    clickByScript: (id) => page.evaluate(`document.getElementById("${id}").click()`),
    result: waitForResult((id) => page.evaluate(`document.querySelector('output[for="${id}"]').textContent`)),
    frame: {
      async click(id) {
        await page.hover("iframe");
        const inFrame = await locateInFrame(id);
        // Chromium routes a click to a frame by the last painted layout, so wait for the scrolling to show.
        const { x, y } = await page.evaluate<{ x: number; y: number }>(`new Promise((resolve) =>
          requestAnimationFrame(() => requestAnimationFrame(() =>
            resolve(document.querySelector("iframe").getBoundingClientRect().toJSON()))))`);
        const point = { x: x + inFrame.x, y: y + inFrame.y };
        await automation.pages.input(page.id, { type: "mouseMove", ...point });
        for (const type of ["mouseDown", "mouseUp"] as const) {
          await automation.pages.input(page.id, { type, ...point, button: "left", clickCount: 1 });
        }
      },
      async clickByScript(id) {
        await locateInFrame(id);
        await askFrame("click", id);
      },
      result: waitForResult(async (id) => (await askFrame<string | null>("read", id)) ?? ""),
    },
  };
}
