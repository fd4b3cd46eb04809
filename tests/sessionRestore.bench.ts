/*
 * Measures whether a slow token endpoint holds up the start of an application with many signed-in
 * workspaces. It prepares one profile, then restarts the application on it in alternating quick
 * and stalled rounds, and returns the ratio of the best times.
 */
import { startService } from "../service/service.ts";
import { API_PATHS } from "../service/sites.ts";
import { USERS } from "../service/users.ts";
import { WORKSPACE_SERVERS, workspaceUrl } from "../service/workspaces.ts";
import { Application } from "./support/application.ts";
import { createSignedInProfile } from "./support/signedIn.ts";

const ROUNDS = 5;

/**
 * The remainder deals the workspaces out to the users in turn: with three users, workspaces 0, 3
 * and 6 belong to the first.
 */
const SERVERS = Array.from({ length: 20 }, (_, index) => {
  const subdomain = `studio-${index}`;
  const url = workspaceUrl({ label: subdomain });
  const { userHash, email } = USERS[index % USERS.length]!;
  return {
    ...WORKSPACE_SERVERS[0],
    url,
    displayUrl: url,
    logoUrl: `${url}assets/logo.svg`,
    subdomain,
    workspaceId: 7000 + index,
    workspaceUserId: 8000 + index,
    accountUserHash: userHash,
    accountEmail: email,
  };
});

/** With healthy sessions the start must not wait for the service, so the ratio should be close to 1. */
export default async function benchmarkSessionRestore() {
  const service = await startService();
  const bestMs = { quick: Number.POSITIVE_INFINITY, stalled: Number.POSITIVE_INFINITY };
  try {
    await using application = new Application(
      await createSignedInProfile(service, SERVERS, { users: USERS }),
    );
    // This start is not timed. It lets the workspace sessions be seeded and saved, so that the
    // timed rounds begin with healthy ones.
    await application.start();
    await application.waitForOutput(/Workspace auth seed completed/);
    await application.quit();
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const kind of ["quick", "stalled"] as const) {
        const resume =
          kind === "stalled"
            ? service.injectFault({ path: API_PATHS.refresh }, { kind: "stall" })
            : undefined;
        const startedAt = performance.now();
        await application.restart();
        await application.waitForOutput(/initialization completed/);
        // Keeps the fastest of the five rounds, since other load on the machine can only add time.
        // The stall is lifted after the reading, so that the quit is not held up.
        bestMs[kind] = Math.min(bestMs[kind], performance.now() - startedAt);
        resume?.();
        await application.quit();
      }
    }
  } finally {
    await service.stop();
  }
  return [
    {
      name: "start: 3 accounts and 20 workspaces while the token endpoint stalls, vs. a quick one",
      ratio: bestMs.stalled / bestMs.quick,
      detail: `${Math.round(bestMs.stalled)} ms, and ${Math.round(bestMs.quick)} ms with the quick endpoint`,
    },
  ];
}
