/*
 * Runs the revocation queue against a scripted service and an in-memory disk, with the clock fixed
 * at `NOW`. `setUp` wires both into a new queue and returns them with it, so a test can compare
 * the reported result, the requests sent and the jobs left on disk. Answers are picked by request
 * index or by the proof in the request. Since `NOW` stands still, backoff and age are set through
 * the dates of the jobs, and only the acknowledgement timeout needs mocked timers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MS_PER_DAY, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type {
  PersistedPalvixRevocationJob,
  RevocationQueue,
} from "../../state/credentials/revocationJobs.ts";
import { createAccessToken, ISSUED_AT } from "../../testing/accounts/tokenFixtures.ts";
import { createTestFetch, flush, refusal, type SentRequest } from "../../testing/testFetch.ts";
import { createRevocationQueue } from "./revocationQueue.ts";

const ROOT = "palvix.test";
/**
 * Token times are in seconds, while the queue's clock runs in milliseconds.
 */
const NOW = ISSUED_AT * 1000;
const ADA = { userHash: "ada", accessToken: "access", refreshToken: "refresh" };

const complete = () => Response.json({ success: true, data: { status: "complete" } });
const pending = (status = 202) => Response.json({ success: true, data: { status: "pending" } }, { status });
const unknown = () => refusal(404);
/**
 * Pads to 43 characters, the length of 32 random bytes in base64url, because the queue throws on a
 * new id that does not match its pattern. For example, "new1" gets 39 underscores in front.
 */
const toId = (name: string | number) => String(name).padStart(43, "_");

/**
 * A refresh proof travels in the body and an access proof in the authorization header. A request
 * with neither is the poll.
 */
function proofOf({ body, headers }: SentRequest): string {
  return body.refresh_token ?? headers.authorization?.replace("Bearer ", "") ?? "poll";
}

/**
 * All jobs share the tokens of `ADA`, but each name gives its own user hash and so its own proof
 * key. Overriding `userHash` with "ada" makes a job match a sign-out of `ADA`.
 */
function job(
  name: string | number,
  fields: Partial<PersistedPalvixRevocationJob> = {},
): PersistedPalvixRevocationJob {
  const identity = { id: toId(name), userHash: `user-${name}`, rootDomain: ROOT };
  return { ...ADA, ...identity, version: 1, attemptCount: 0, createdAt: NOW, status: "pending", ...fields };
}

function setUp(answer: Parameters<typeof createTestFetch>[0], jobs: RevocationQueue = []) {
  const { fetchImpl, requests } = createTestFetch(answer);
  const disk = { jobs };
  let idCount = 0;
  const queue = createRevocationQueue({
    fetchImpl,
    now: () => NOW,
    readJobs: () => disk.jobs,
    // Swaps in the written array and leaves the old one alone, so a test can still compare with
    // the jobs it passed in.
    persistJobs: (written) => Object.assign(disk, { jobs: written }),
    randomId: () => toId(`new${++idCount}`),
  });
  return { ...queue, disk, requests };
}

test("polls, then tries the refresh token and the access token, up to the first verdict", async () => {
  const revoked = () => refusal(401, "REFRESH_TOKEN_REVOKED");
  // Each row lists the answers in request order, so its length is also the number of requests
  // expected. Two unknowns, for example, mean a poll and a refresh proof, and the access token
  // must stay unsent.
  const cases: [answers: Response[], state: string, remainingJobs: number][] = [
    [[complete()], "complete", 0],
    [[pending()], "pending", 1],
    [[refusal(503)], "pending", 1],
    [[unknown(), complete()], "complete", 0],
    [[unknown(), pending(200)], "pending", 1],
    [[unknown(), unknown()], "pending", 1],
    [[unknown(), refusal(403)], "pending", 1],
    [[unknown(), revoked(), complete()], "complete", 0],
    [[unknown(), revoked(), refusal(401)], "pending", 1],
    [[unknown(), revoked(), refusal(401, "UNAUTHORIZED")], "credential-rejected", 0],
  ];
  for (const [answers, state, pendingCount] of cases) {
    const queue = setUp((_request, index) => answers[index]!);
    const label = answers.map(({ status }) => status).join();
    assert.deepEqual(await queue.queueAndDrainPalvixRevocations([ADA], ROOT), { state, pendingCount }, label);
    assert.deepEqual(
      queue.requests.map(proofOf),
      ["poll", "refresh", "access"].slice(0, answers.length),
      label,
    );
    assert.ok(queue.requests.every(({ url }) => new URL(url).hostname === ROOT));
  }
});

test("saves the job and its attempt before the request, and answers a sign-out after 4 s", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const network = Promise.withResolvers<Response>();
  const queue = setUp(() => network.promise);
  // The second account has no token to prove anything with, so only one job is saved.
  const result = queue.queueAndDrainPalvixRevocations(
    [ADA, { ...ADA, accessToken: "", refreshToken: "" }],
    ROOT,
  );
  // Checked before the first await, which shows that the job is saved synchronously within the
  // call.
  assert.equal(queue.disk.jobs.length, 1);
  const retry = queue.retryPendingPalvixRevocations();
  await flush();
  assert.deepEqual([queue.disk.jobs[0]?.attemptCount, queue.disk.jobs[0]?.lastAttemptAt], [1, NOW]);

  // The poll is still unanswered here, so the answer comes from the timeout and counts the stored
  // job as pending.
  t.mock.timers.tick(4000);
  assert.deepEqual(await result, { state: "pending", pendingCount: 1 });
  network.resolve(complete());
  assert.deepEqual(
    await retry,
    { state: "complete", pendingCount: 0 },
    "the retry waited for the first drain",
  );
});

test("a retry skips jobs in their backoff, but a new sign-out of the same session does not", async () => {
  const attempted = (attemptCount: number, minutesAgo: number) => ({
    attemptCount,
    lastAttemptAt: NOW - minutesAgo * MS_PER_MINUTE,
  });
  // Three attempts mean a pause of 1 × 2² = 4 minutes: "waiting" is at 3 and held back, "due" is
  // at exactly 4 and runs. The pause of "capped" stops growing at 60 minutes, which have passed.
  // "future" was last tried 5 minutes ahead of the clock, which does not hold it back.
  const queue = setUp(complete, [
    job("waiting", { ...attempted(3, 3), userHash: "ada" }),
    job("due", attempted(3, 4)),
    job("capped", attempted(40, 60)),
    job("future", attempted(1, -5)),
  ]);
  assert.deepEqual(await queue.retryPendingPalvixRevocations(), { state: "pending", pendingCount: 1 });
  assert.deepEqual(await queue.queueAndDrainPalvixRevocations([ADA], ROOT), {
    state: "complete",
    pendingCount: 0,
  });
  // The sign-out merged into the waiting job and kept its id, so the service sees the same request
  // again.
  assert.equal(queue.requests.at(-1)?.body.request_id, toId("waiting"));
});

test("gives a conflicting job a new id at the end of the queue, and stops the drain at a 429", async () => {
  // Job "a" uses the first two answers, for its poll and its refresh token, and is renamed by the
  // 409. The poll of "b" meets the 429, so "c" is never attempted and keeps a count of 0.
  const answers = [unknown(), refusal(409), refusal(429)];
  const queue = setUp((_request, index) => answers[index]!, [job("a"), job("b"), job("c")]);
  await queue.retryPendingPalvixRevocations();
  assert.deepEqual(
    queue.disk.jobs.map(({ id, attemptCount }) => [id, attemptCount]),
    [
      [toId("b"), 1],
      [toId("c"), 0],
      [toId("new1"), 1],
    ],
  );
});

test("keeps a rejected job if a later sign-out gave it a new access token meanwhile", async () => {
  let second: Promise<unknown> | undefined;
  const queue = setUp((request) => {
    const proof = proofOf(request);
    // Signs out again while the first access token is under way. The refresh token is unchanged,
    // so this updates the existing job's access token instead of adding a job.
    if (proof === "access")
      second = queue.queueAndDrainPalvixRevocations([{ ...ADA, accessToken: "newer" }], ROOT);
    if (proof === "poll") return unknown();
    return proof === "newer" ? complete() : refusal(401, "UNAUTHORIZED");
  });
  assert.deepEqual(await queue.queueAndDrainPalvixRevocations([ADA], ROOT), {
    state: "pending",
    pendingCount: 1,
  });
  // The second drain ignores the backoff left by the first attempt, because its own sign-out
  // admitted the key, and then succeeds with the newer token.
  assert.deepEqual(await second, { state: "complete", pendingCount: 0 });
});

test("a full queue drops an expired job, or else its oldest", async () => {
  // Expires exactly at `NOW`, which already counts as expired. With an empty refresh token beside
  // it, the whole job is spent.
  const expiredToken = createAccessToken([{ userId: 1, userHash: "ada" }], { exp: ISSUED_AT });
  const jobs = Array.from({ length: 100 }, (_, index) => job(index))
    .with(7, job("oldest", { createdAt: NOW - 1 }))
    .with(50, job("expired", { refreshToken: "", accessToken: expiredToken }));
  // Each drain ends at its first poll, so a job can disappear only by being dropped to make room.
  const queue = setUp(() => refusal(429), jobs);
  const listDropped = () =>
    jobs.map(({ id }) => id).filter((id) => !queue.disk.jobs.some((kept) => kept.id === id));
  await queue.queueAndDrainPalvixRevocations([ADA], ROOT);
  assert.deepEqual(listDropped(), [toId("expired")]);
  // The job for "ada" took the freed place, so the queue is full again. No expired job is left,
  // and the one created a millisecond before the others has to go.
  await queue.queueAndDrainPalvixRevocations([{ ...ADA, userHash: "ben" }], ROOT);
  assert.deepEqual(listDropped(), [toId("oldest"), toId("expired")]);
});

test("drops very old and already rejected jobs without a request", async () => {
  // The first job is one day past the 741 days of retention. The second still has to show up in
  // the result, although it is dropped as well.
  const queue = setUp(complete, [
    job("old", { createdAt: NOW - 742 * MS_PER_DAY }),
    job("b", { status: "credential-rejected" }),
  ]);
  assert.deepEqual(await queue.retryPendingPalvixRevocations(), {
    state: "credential-rejected",
    pendingCount: 0,
  });
  assert.deepEqual(queue.requests, []);
});
