/*
 * Compares the application's tab handling with that of a bare Electron program, for switching to a
 * loaded tab and for opening a new one. Both programs run against the same service, and the second
 * receives a browser session that the first one's profile created, so the order of the start-up
 * matters. The same measuring code drives both; only the scripts that open, close and show a tab
 * differ.
 */
import { fileURLToPath } from "node:url";
import { REFRESH_COOKIE } from "../service/authority/browserSessions.ts";
import { startService } from "../service/service.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { type Application, startApplication } from "./support/application.ts";
import { type Measure, measureMedians } from "./support/medians.ts";
import type { Page } from "./support/page.ts";
import { createSignedInProfile } from "./support/signedIn.ts";

const SWITCHES = 40;
const MOUNTS = 10;
/** Absolute time, comparable between pages in different processes. */
const NOW = "performance.timeOrigin + performance.now()";

const workspace = WORKSPACE_SERVERS[0]!;
const bareViews = fileURLToPath(new URL("fixtures/bareViews", import.meta.url));

/** Scripts to evaluate in the window's root page. */
interface Actions {
  readonly open: string;
  readonly closeNewest: string;
  show(index: number): string;
}

const IN_ZORBEL: Actions = {
  open: `document.querySelector(".tab-area > button").click()`,
  closeNewest: `[...document.querySelectorAll(".tab-close")].at(-1).click()`,
  show: (index) => `document.querySelectorAll(".tab-title")[${index}].click()`,
};

const IN_BARE_VIEWS: Actions = {
  open: `invoke("open", ${JSON.stringify(workspace.url)})`,
  closeNewest: `invoke("close")`,
  show: (index) => `invoke("show", ${index})`,
};

/**
 * Opens two tabs and returns the measuring functions. The end time is taken inside the workspace page, when
 * it has loaded or become visible.
 */
async function prepare(application: Application, window: Page, actions: Actions) {
  // Reads the clock in the page, right before the action, so the automation's round trip is not
  // part of the measured time.
  const act = (code: string) =>
    window.evaluate<number>(`(() => { const at = ${NOW}; ${code}; return at; })()`);
  const listIds = async () => (await application.automation.pages.list()).map(({ id }) => id);
  async function open() {
    // The ids are taken before the click, because the new page is recognised by not being among
    // them.
    const known = await listIds();
    const start = await act(actions.open);
    const page = await application.page(({ id, url }) => !known.includes(id) && url === workspace.url);
    // `loadEventEnd` stays 0 until the load event has finished, so a truthy value means that the
    // page has loaded.
    const loaded = await page.waitFor<number>(`performance.getEntriesByType("navigation")[0].loadEventEnd`);
    // `loadEventEnd` counts from the page's own time origin. With an origin of 10 500, a load end
    // of 300 and a start of 10 400, the duration is 400 ms.
    return { page, duration: (await page.evaluate<number>("performance.timeOrigin")) + loaded - start };
  }
  // Opened one after the other: in parallel, each call could take the other's page for its own.
  const pages = [(await open()).page, (await open()).page];

  return {
    async switchTab(round: number): Promise<number> {
      // Even rounds show the first page and odd rounds the second. Successive rounds must
      // alternate, or the wait for the page to be hidden would fail.
      const page = pages[round % 2]!;
      await page.waitFor("document.hidden");
      // The listener must exist before the click, or the event could be missed. `void` keeps this
      // call from waiting for the promise, which is awaited after the click.
      await page.evaluate(`void (globalThis.seen = new Promise((resolve) =>
        document.addEventListener("visibilitychange", () => resolve(${NOW}), { once: true })))`);
      const start = await act(actions.show(round % 2));
      return (await page.evaluate<number>("seen")) - start;
    },
    async mountTab(): Promise<number> {
      const { page, duration } = await open();
      // Closing is not part of the duration. It removes the tab just opened, so tabs do not pile
      // up from round to round and the two for switching remain.
      await act(actions.closeNewest);
      await application.waitFor("the page to close", async () => !(await listIds()).includes(page.id));
      return duration;
    },
  };
}

async function compare(name: string, rounds: number, ...measures: [Measure, Measure]) {
  // A ratio above 1 means that the application is slower than the bare views: 30 ms against 20 ms
  // gives 1.5.
  const [zorbel, bare] = await measureMedians(rounds, measures);
  return {
    name,
    ratio: zorbel / bare,
    detail: `${zorbel.toFixed(1)} ms, ${bare.toFixed(1)} ms with bare views`,
  };
}

export default async function benchmarkTabs() {
  const service = await startService();
  const { network, stop } = service;
  // Disposes in reverse order, also after an error: the second application, the first, and then
  // the service they both use.
  await using cleanUp = new AsyncDisposableStack();
  cleanUp.defer(stop);
  const application = cleanUp.use(await startApplication(await createSignedInProfile(service)));
  await application.waitForOutput(/initialization completed/);
  await application.shownPage("Inbox");
  const zorbel = await prepare(application, await application.page("index.html"), IN_ZORBEL);
  // Picks the last listed session whose origin covers the workspace, and passes its token on as a
  // cookie for the second program.
  const { origin, token } = service.authority
    .listLiveBrowserSessions()
    .findLast(({ origin }) => workspace.url.startsWith(origin))!;
  const environment = { SESSION_COOKIE: JSON.stringify({ url: origin, name: REFRESH_COOKIE, value: token }) };
  const other = cleanUp.use(await startApplication({ network, appPath: bareViews, environment }));
  const bare = await prepare(other, await other.page({ title: "Bare views" }), IN_BARE_VIEWS);

  return [
    await compare(
      "tabs: click on a loaded tab until its page is visible",
      SWITCHES,
      zorbel.switchTab,
      bare.switchTab,
    ),
    await compare("tabs: click on New tab until its page has loaded", MOUNTS, zorbel.mountTab, bare.mountTab),
  ];
}
