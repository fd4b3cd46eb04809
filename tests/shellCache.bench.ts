/*
 * Compares how soon the shell first paints from the cache and from the local service, and returns
 * the ratio of the two medians. One signed-in profile is measured twice: with the service running,
 * then after a restart with the service offline. The first run has to report a warmed shell build
 * before it quits, because the second has only the cache to load from.
 */
import { startService } from "../service/service.ts";
import { MARA } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { Application } from "./support/application.ts";
import { waitForLaunchSplashToLeave } from "./support/page.ts";
import { createSignedInProfile } from "./support/signedIn.ts";

/**
 * An odd number, so that the sorted times have a middle one: `9 >> 1` is index 4, with four times
 * on either side.
 */
const ROUNDS = 9;
const WORKSPACE = WORKSPACE_SERVERS[0]!;

/** Both the service and the cache answer this path with the shell. */
const SHELL_PATH = "/__static";

/** Returns the median time from the start of a navigation to its first contentful paint. */
async function measureFirstPaint(application: Application): Promise<number> {
  const page = await application.page(WORKSPACE.url);
  await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // A different query in every round makes each assignment a real navigation and lets the wait
    // below tell the new document from the previous one.
    const search = `?round=${round}`;
    await page.evaluate(`void location.assign("${SHELL_PATH}${search}")`);
    const paint = `performance.getEntriesByName("first-contentful-paint")[0]?.startTime`;
    // False until the new document is there, then undefined until it has painted; the wait ends
    // with the paint's time in milliseconds.
    times.push(await page.waitFor<number>(`location.search === "${search}" && ${paint}`));
  }
  return times.sort((left, right) => left - right)[ROUNDS >> 1]!;
}

export default async function benchmarkShellCache() {
  const service = await startService();
  try {
    await service.shell.publish("bench");
    const profile = await createSignedInProfile(service, [WORKSPACE], { users: [MARA] });
    await using application = new Application(profile);
    await application.start();
    await application.waitForOutput(/initialization completed/);
    await application.waitForOutput(/warmed a shell build/);
    // The shell would otherwise move on to the workspace.
    service.injectFault({ path: "/version.json" }, { kind: "respond", status: 503 });
    const serviceMs = await measureFirstPaint(application);

    await application.quit();
    // Goes offline between the two runs, so the restarted application never reaches the service.
    await service.goOffline();
    await application.restart();
    await application.waitForOutput(/initialization completed/);
    await waitForLaunchSplashToLeave(application.automation, application.waitFor);
    const cacheMs = await measureFirstPaint(application);
    return [
      {
        name: "shell: first paint from the cache, vs. from the local service",
        ratio: cacheMs / serviceMs,
        detail: `${Math.round(cacheMs)} ms, and ${Math.round(serviceMs)} ms from the service`,
      },
    ];
  } finally {
    // `await using` has already disposed of the application when this runs, so the service
    // outlives its client even after a failure.
    await service.stop();
  }
}
