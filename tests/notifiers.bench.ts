/*
 * Measures what the notifiers of 20 workspaces cost in one application: the delay from a message
 * to its notification, without and with a page, and the main process's CPU time while nothing
 * happens. The main process's figures are fetched through the window by desktopIpc requests. The
 * order is fixed: the delays and the first CPU figure need running notifiers, which are then
 * stopped for the second CPU figure.
 */
import { type Service, startService } from "../service/service.ts";
import { sleep } from "../src/lang/time.shared.ts";
import { startApplication } from "./support/application.ts";
import { measureMedians } from "./support/medians.ts";
import { createSignedInProfile } from "./support/signedIn.ts";
import { listWorkspaces } from "./support/workspaces/manyWorkspaces.ts";

const WORKSPACES = 20;
const MESSAGES = 15;
/** Short periods, because V8 may compact the heap of an idle process once, which is not the work of the notifiers. */
const QUIET_PERIODS = 5;
/** Each notifier sends one heartbeat in this time. */
const QUIET_MS = 14_000;
/** A page takes over from its notifier six seconds after its load. */
const PAGE_SETTLE_MS = 7000;

/**
 * The application goes onto the caller's stack, so it outlives this function and ends with the
 * benchmark. Returns only once the service has a connection for each workspace.
 */
async function start(service: Service, cleanUp: AsyncDisposableStack) {
  const servers = listWorkspaces(WORKSPACES);
  const profile = await createSignedInProfile(service, servers);
  const application = cleanUp.use(await startApplication({ ...profile, fixtures: ["measureMain"] }));
  const window = await application.page("index.html");
  await application.waitFor("the notifiers", () => service.notifier.connections.size === WORKSPACES);
  return { application, window, servers };
}

export default async function benchmarkNotifiers() {
  await using cleanUp = new AsyncDisposableStack();
  const service = await startService();
  // The stack is emptied in reverse order, so the application, which is added later, ends before
  // its service.
  cleanUp.defer(service.stop);
  const { application, window, servers } = await start(service, cleanUp);
  // The request is pasted in as source text, so string arguments must bring their own quotes.
  const ask = <T>(request: string) => window.evaluate<T>(`desktopIpc.invoke(${request})`);

  const measureCpu = async () => {
    // Keeps the work of a page load, or of stopping the notifiers, out of the first period.
    await sleep(PAGE_SETTLE_MS);
    const measurePeriod = async () => {
      // The CPU time is a running total, so a period's share is the difference of two readings.
      const before = await ask<number>(`"wcv/cpu-time"`);
      await sleep(QUIET_MS);
      return (await ask<number>(`"wcv/cpu-time"`)) - before;
    };
    const [median] = await measureMedians(QUIET_PERIODS, [measurePeriod]);
    return median;
  };

  /** Returns the time from a message at the service to its notification. */
  const measureMessage = (label: string) => async (round: number) => {
    // The label and round make each text unique, so a notification of an earlier round cannot end
    // the wait.
    const text = `${label} ${round}`;
    // Adding the time origin gives milliseconds since the epoch with fractions, which can be
    // compared with a time taken in another process.
    const sentAt = performance.timeOrigin + performance.now();
    service.member(label).receiveMessage(text);
    // The answer is the time of the notification itself, so the pauses between attempts do not
    // lengthen the result.
    const shownAt = await application.waitFor(`the notification "${text}"`, () =>
      ask<number>(`"wcv/notification-time", ${JSON.stringify(text)}`),
    );
    return shownAt - sentAt;
  };

  // Tidewater has a page in the background, Ember & Oak has none.
  await window.click(`.side-bar li:nth-child(2) button`);
  await application.shownPage(({ url, loading }) => url.startsWith(servers[1]!.url) && !loading);
  await window.click(`.side-bar li:nth-child(1) button`);
  await sleep(PAGE_SETTLE_MS);
  // The medians come back in the order of the functions, so the workspace without a page must stay
  // first.
  const [withoutPage, withPage] = await measureMedians(MESSAGES, [
    measureMessage("emberoak"),
    measureMessage("tidewater"),
  ]);

  const withNotifiers = await measureCpu();
  for (const { subdomain } of servers) {
    // This error makes a notifier give up its connection, which the wait below confirms for all of
    // them.
    service.member(subdomain!).send({ type: "error", data: { key: "FORBIDDEN_ACCESS" } });
  }
  await application.waitFor("the notifiers to stop", () => service.notifier.connections.size === 0);
  const without = await measureCpu();
  return [
    {
      name: "notifiers: a message's notification without a page vs. with one",
      ratio: withoutPage / withPage,
      detail: `${withoutPage.toFixed(1)} ms, ${withPage.toFixed(1)} ms with a page`,
    },
    {
      name: `notifiers: the main process's CPU time in 14 quiet seconds with ${WORKSPACES} notifiers vs. none`,
      ratio: withNotifiers / without,
      detail: `${withNotifiers.toFixed(0)} ms, ${without.toFixed(0)} ms without`,
    },
  ];
}
