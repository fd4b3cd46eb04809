/*
 * Runs takes against a test service that refuses chosen requests, and checks when and how often
 * their meetings are closed. `closeWith` stops a take and records the time of the close attempts,
 * which the tests compare after moving the clock with `advance`. The later tests cover a quit, a
 * refused token and an account that signs out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createToken, startTestTranscriber } from "../../testing/media/testTranscriber.ts";

type Transcriber = Awaited<ReturnType<typeof startTestTranscriber>>;

const status = (code: number) => new Response(null, { status: code });

/** Stops a take while the service answers each attempt to close its meeting with the next of these statuses. */
async function closeWith(zorbel: Transcriber, ...codes: number[]): Promise<number[]> {
  const attemptedAt: number[] = [];
  await zorbel.startStreaming();
  zorbel.service.refuse = (request) => {
    if (!request.endsWith("/close")) return undefined;
    attemptedAt.push(Date.now());
    // The last status stays in the list and answers all later attempts, so a single 503 means that
    // the close never succeeds.
    return status(codes.length > 1 ? codes.shift()! : codes[0]!);
  };
  await Promise.all([zorbel.orchestrator.stopTranscription("toolbar-stop-click"), zorbel.advance()]);
  return attemptedAt;
}

test("repeats a failed close at growing intervals, eight times at most", async (t) => {
  const zorbel = await startTestTranscriber(t);
  const attemptedAt = await closeWith(zorbel, 503);
  assert.equal(zorbel.readState().status, "idle");
  // Far longer than the 615 seconds that the retries take, so a ninth attempt would show up.
  await zorbel.advance(30 * 60_000);
  const gaps = attemptedAt.slice(1).map((time, index) => (time - attemptedAt[index]!) / 1000);
  assert.deepEqual(gaps, [5, 10, 20, 40, 80, 160, 300]);
});

/**
 * 403 and 404 end the attempts at once, while 409, 429 and 500 lead to another one.
 */
const outcomes: [codes: number[], attempts: number][] = [
  [[200], 1],
  [[404], 1],
  [[403], 1],
  [[409, 200], 2],
  [[500, 429, 200], 3],
];

for (const [codes, attempts] of outcomes) {
  test(`closes a meeting in ${attempts} attempts if the service answers ${codes.join(", ")}`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    const attemptedAt = await closeWith(zorbel, ...codes);
    // Three attempts need 5 + 10 seconds of waiting. A wrongly repeated fourth would come 20
    // seconds later, still within this minute.
    await zorbel.advance(60_000);
    assert.equal(attemptedAt.length, attempts);
  });
}

test("a quit sends the last requests together, and repeats a close for 10 seconds", async (t) => {
  const zorbel = await startTestTranscriber(t);
  await zorbel.startStreaming();
  const { promise, resolve } = Promise.withResolvers<undefined>();
  let attempts = 0;
  zorbel.service.refuse = (request) => {
    // Holds the pause open, so that the leave can only appear below if it was sent without waiting
    // for it.
    if (request.endsWith("/control")) return promise as Promise<never>;
    if (!request.endsWith("/close")) return undefined;
    attempts += 1;
    return status(503);
  };
  const startedAt = Date.now();
  let hasQuit = false;
  void zorbel.orchestrator.prepareForShutdown().then(() => {
    hasQuit = true;
  });
  await zorbel.advance();
  assert.deepEqual(
    zorbel.events.filter((event) => /^(capture|PATCH)/.test(event)),
    ["capture stop within 20 s", "PATCH new1/control", "PATCH new1/left"],
  );
  // Lets the pause finish. The close is not sent before that.
  resolve(undefined);
  while (!hasQuit) await zorbel.advance(1000);
  assert.ok(Date.now() - startedAt <= 12_000);
  // Waits of 5 and 10 seconds would not allow this many attempts in the time, so the short pauses
  // of the quit must be in use.
  assert.ok(attempts > 5);
  assert.deepEqual(zorbel.readCards(), []);

  // After the quit, a start by hand has no effect.
  await zorbel.requests.manualStart();
  assert.equal(zorbel.readState().status, "idle");
});

test("uses a fresh token after the service has refused one", async (t) => {
  const zorbel = await startTestTranscriber(t);
  const attemptedAt = await closeWith(zorbel, 401, 200);
  // The new token is in place before the retry, which is due 5 seconds after the refusal.
  zorbel.signIn(createToken(60, 3));
  await zorbel.advance(5000);
  assert.equal(attemptedAt.length, 2);
});

test("a take is sent and its meeting closed before its account signs out", async (t) => {
  const zorbel = await startTestTranscriber(t);
  await zorbel.startStreaming();
  // The take belongs to another account, so it goes on streaming.
  await zorbel.orchestrator.closeMeetingsForAccounts(["grace"]);
  assert.equal(zorbel.readState().status, "streaming");
  await zorbel.orchestrator.closeMeetingsForAccounts(["ada"]);
  assert.ok(zorbel.events.includes("capture stop"));
  assert.ok(zorbel.events.includes("POST new1/close"));
  assert.deepEqual(zorbel.readCards(), []);
});
