import { fileURLToPath } from "node:url";
import { startService } from "../service/service.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { type Application, startApplication } from "./support/application.ts";
import type { Page } from "./support/page.ts";
import { createSignedInProfile } from "./support/signedIn.ts";

const SWITCHES = 40;
const MOUNTS = 10;
/** The pages of all processes share this clock. */
const NOW = "performance.timeOrigin + performance.now()";

const workspace = WORKSPACE_SERVERS[0]!;
const bareViews = fileURLToPath(new URL("fixtures/bareViews", import.meta.url));

/** What is done in the window's own page, as code. */
interface Actions {
  readonly open: string;
  readonly closeNewest: string;
  show(index: number): string;
}

const IN_ZORBEL: Actions = {
  open: `document.querySelector(".new-tab button").click()`,
  closeNewest: `[...document.querySelectorAll(".tab-close")].at(-1).click()`,
  show: (index) => `document.querySelectorAll(".tab-title")[${index}].click()`,
};

const IN_BARE_VIEWS: Actions = {
  open: `ask("open", ${JSON.stringify(workspace.url)})`,
  closeNewest: `ask("close")`,
  show: (index) => `ask("show", ${index})`,
};

/** Opens two tabs, and gives the measurements. Each ends in the workspace's page, when that is loaded or seen. */
async function prepare(application: Application, window: Page, actions: Actions) {
  const act = (code: string) =>
    window.evaluate<number>(`(() => { const at = ${NOW}; ${code}; return at; })()`);
  const listIds = async () => (await application.automation.pages.list()).map(({ id }) => id);
  async function open() {
    const known = await listIds();
    const start = await act(actions.open);
    const page = await application.page(({ id, url }) => !known.includes(id) && url === workspace.url);
    const loaded = await page.waitFor<number>(`performance.getEntriesByType("navigation")[0].loadEventEnd`);
    return { page, duration: (await page.evaluate<number>("performance.timeOrigin")) + loaded - start };
  }
  const pages = [(await open()).page, (await open()).page];

  return {
    async switchTab(round: number): Promise<number> {
      const page = pages[round % 2]!;
      await page.waitFor("document.hidden");
      await page.evaluate(`void (globalThis.seen = new Promise((resolve) =>
        document.addEventListener("visibilitychange", () => resolve(${NOW}), { once: true })))`);
      const start = await act(actions.show(round % 2));
      return (await page.evaluate<number>("seen")) - start;
    },
    async mountTab(): Promise<number> {
      const { page, duration } = await open();
      await act(actions.closeNewest);
      await application.waitFor("the page's end", async () => !(await listIds()).includes(page.id));
      return duration;
    },
  };
}

/** In turns, so that a busy machine slows both or neither; the median of each. */
async function compare(name: string, rounds: number, ...measures: ((round: number) => Promise<number>)[]) {
  const times = measures.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1) {
    for (const [index, measure] of measures.entries()) times[index]!.push(await measure(round));
  }
  const [zorbel = 0, bare = 0] = times.map((all) => all.sort((left, right) => left - right)[rounds >> 1]);
  return {
    name,
    ratio: zorbel / bare,
    detail: `${zorbel.toFixed(1)} ms, ${bare.toFixed(1)} ms with bare views`,
  };
}

export default async function benchmarkTabs() {
  const { network, stop } = await startService();
  await using cleanUp = new AsyncDisposableStack();
  cleanUp.defer(stop);
  const application = cleanUp.use(await startApplication({ network, ...(await createSignedInProfile()) }));
  await application.waitForOutput(/initialization completed/);
  await application.page(({ title, window }) => title.includes("Inbox") && window !== undefined);
  const zorbel = await prepare(application, await application.page("index.html"), IN_ZORBEL);
  const other = cleanUp.use(await startApplication({ network, appPath: bareViews }));
  const bare = await prepare(other, await other.page(({ title }) => title === "Bare views"), IN_BARE_VIEWS);

  return [
    await compare(
      "tabs: from the click on a loaded tab until its page is seen",
      SWITCHES,
      zorbel.switchTab,
      bare.switchTab,
    ),
    await compare(
      "tabs: from the click for a new tab until its page has loaded",
      MOUNTS,
      zorbel.mountTab,
      bare.mountTab,
    ),
  ];
}
