/*
 * Times two updates of the root page, a badge change and a tab switch, and compares 50 workspaces
 * with 3. Both applications are prepared first and share one stack for cleaning up. Each
 * measurement runs inside the page, from the action until the resulting attribute change has been
 * laid out. The result is a ratio, which depends less on the speed of the machine than the times
 * in milliseconds do.
 */
import { startService } from "../service/service.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { startApplication } from "./support/application.ts";
import { measureMedians } from "./support/medians.ts";
import { createSignedInProfile } from "./support/signedIn.ts";
import { listWorkspaces, withUnloadedTabs } from "./support/workspaces/manyWorkspaces.ts";

const ROUNDS = 61;

/** Starts the application and returns functions that time one update of the root page, including layout. */
async function prepare(cleanUp: AsyncDisposableStack, count: number) {
  const service = await startService();
  // The stack disposes in reverse order, so the application registered later closes before its
  // service stops.
  cleanUp.defer(service.stop);
  // A notifier could otherwise set the benchmark's next badge first, which would then change nothing.
  service.injectFault({ path: "/api/v1/user/workspace-unseen-counts" }, { kind: "hang" });
  // The count must be at least 2: the first workspace supplies the tabs to switch, and the badge
  // is changed on the next one.
  const [first, ...others] = listWorkspaces(count);
  const profile = await createSignedInProfile(service, [withUnloadedTabs(first!, ["One", "Two"]), ...others]);
  const application = cleanUp.use(await startApplication({ ...profile, fixtures: ["echoToPage"] }));
  await application.waitForOutput(/initialization completed/);
  const window = await application.page("index.html");
  await window.waitFor(`document.querySelector(".tab") !== null`);

  // The clock starts before the action and stops in the observer. Reading offsetWidth there forces
  // the pending layout, so its cost is included. The action has to change a title or aria-current
  // below the selected element; otherwise the promise never resolves.
  const time = (selector: string, act: string) =>
    window.evaluate<number>(`new Promise((resolve) => {
      const start = performance.now();
      const observer = new MutationObserver(() => {
        observer.disconnect();
        document.body.offsetWidth;
        resolve(performance.now() - start);
      });
      observer.observe(document.querySelector("${selector}"), { subtree: true, attributeFilter: ["title", "aria-current"] });
      ${act};
    })`);
  return {
    // Alternates between the two tabs: round 4 clicks the first and round 5 the second. Clicking
    // the current tab again would change nothing to observe.
    switchTab: (round: number) =>
      time(".tab-strip", `document.querySelectorAll(".tab-title")[${round % 2}].click()`),
    // The badge is one more than the round, so round 6 sends 7 and successive rounds never repeat
    // a value. A repeated badge would leave the title as it is, and the measurement would hang.
    changeBadge(round: number) {
      const payload = { url: getServerId(others[0]!), badge: round + 1 };
      const action = { type: "workspace-view/unread-changed", payload, ipcMeta: { scope: "local" } };
      return time(
        ".side-bar",
        `desktopIpc.invoke("wcv/echo", "action-bus/action-forwarded", ${JSON.stringify(action)})`,
      );
    },
  };
}

export default async function benchmarkRootPage() {
  await using cleanUp = new AsyncDisposableStack();
  const few = await prepare(cleanUp, 3);
  const many = await prepare(cleanUp, 50);
  const compare = async (name: string, measure: keyof typeof few) => {
    const [withMany, withFew] = await measureMedians(ROUNDS, [many[measure], few[measure]]);
    // A ratio of 1 means that the number of workspaces costs nothing; 6 ms against 4 ms gives 1.5.
    return {
      name: `root page: ${name} with 50 workspaces`,
      ratio: withMany / withFew,
      detail: `${withMany.toFixed(1)} ms, ${withFew.toFixed(1)} ms with 3`,
    };
  };
  return [await compare("a badge change", "changeBadge"), await compare("a tab switch", "switchTab")];
}
