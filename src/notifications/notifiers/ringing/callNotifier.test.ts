/*
 * Drives a CallNotifier with "meeting:ring…" frames and checks which ring it reports, which
 * requests it sends and when it plays a tone. Each test gets its own notifier from startCalls,
 * wired to a fake network whose answers come from a mutable `service` object, so a test changes
 * the service's behaviour between steps by assigning to it. The clock moves only through
 * `advance`, which is why expiry, tone and lease times can be checked exactly. The take helpers
 * empty what they return, so each assertion covers only what happened since the previous one.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { IncomingCallState } from "../../../ipc/contracts/callContracts.shared.ts";
import {
  createAdaToken,
  fakeNotifierNetwork,
  TARGET,
} from "../../../testing/notifications/testNotifierNetwork.ts";
import { hang } from "../../../testing/testFetch.ts";
import { buildLiveCallUrl, CallNotifier } from "./callNotifier.ts";

/**
 * Pads the number to eight digits so that the id passes CALL_ID_PATTERN: 3 becomes
 * "00000003-0000-4000-8000-000000000000".
 */
const callId = (number: number) => `${String(number).padStart(8, "0")}-0000-4000-8000-000000000000`;
const CALLER = { first_name: "Grace", last_name: "Hopper" };

function startCalls(t: TestContext) {
  const service = {
    incoming: null as object | null | undefined,
    snapshot: {} as object,
    lease: { lease_ms: 6000 } as object,
    applied: true,
    isDown: false,
    isSilent: false,
    /** Runs once the next answer to a call has been carried out. The response is then lost. */
    loseResponse: undefined as (() => void) | undefined,
  };
  // The handler reads `service` anew for each request, so a change takes effect from the next
  // request on. Silence is checked before the broken connection and wins if both are set.
  const network = fakeNotifierNetwork(t, (request) => {
    const { url } = request;
    if (service.isSilent) return hang(request);
    if (service.isDown) throw new Error("net::ERR_CONNECTION_RESET");
    if (url.endsWith("/ringtone")) return service.lease;
    if (!url.includes("/call/active")) {
      const { loseResponse } = service;
      // Cleared before it is used, so that only one response is lost and the repeated request gets
      // a normal answer.
      service.loseResponse = undefined;
      if (!loseResponse) return { applied: service.applied };
      loseResponse();
      throw new Error("net::ERR_CONNECTION_RESET");
    }
    const { incoming } = service;
    // `service.snapshot` is spread last, so a test can override any default field, such as the
    // workspace or the identity version.
    return { workspace_id: 7, call_identity_version: 1, incoming, terminals: [], ...service.snapshot };
  });
  // Holds every value passed to onRingChange. An undefined entry means that a ring stopped.
  const rings: (IncomingCallState | undefined)[] = [];
  const sound = { tones: 0, holds: 0, isAllowed: true };
  const calls = new CallNotifier(
    TARGET,
    async () => createAdaToken(),
    {
      onRingChange: (ring) => void rings.push(ring),
      canRingAudibly: () => sound.isAllowed,
      ringTone: {
        holdNotifierRingAudio() {
          sound.holds += 1;
          // `holds` goes up with each hold and down with its release, so 0 means that every hold
          // has been given back.
          return () => {
            sound.holds -= 1;
          };
        },
        async playNotifierRingTone() {
          sound.tones += 1;
        },
      },
    },
    { info: () => {}, warn: () => {} },
  );
  calls.setUserId(42);
  t.after(async () => {
    calls.stop();
    // Otherwise the release of the lease would end under the next test's clock.
    await network.advance();
  });
  // handleFrame returns nothing, even when it starts a snapshot read. Advancing the network
  // afterwards lets that read finish before the test goes on.
  const receive = async (type: string, data: object) => {
    calls.handleFrame(`meeting:${type}`, { workspace_id: 7, meeting_hash: "m", user: CALLER, ...data });
    await network.advance();
  };
  return {
    ...network,
    calls,
    service,
    sound,
    rings,
    receive,
    /** A frame of the call with this number, which is also its order and revision. */
    ring: (number: number, data: object = {}) =>
      receive("ring", {
        generation: "a",
        revision: number,
        call_id: callId(number),
        call_order: number,
        ...data,
      }),
    // A call without an id is shown by its kind, "call" or "invite", and a stopped ring stays
    // undefined.
    takeRings: () => rings.splice(0).map((ring) => ring && (ring.call_id ?? ring.kind)),
    /** Returns the call requests since the last call, without the lease's. */
    takeAnswers: () =>
      network.requests
        .splice(0)
        .filter(({ url }) => !url.endsWith("/ringtone"))
        .map(({ url, body }) => [url.replace(/.*\/meeting\//, ""), body.call_id]),
  };
}

test("follows the call events in their order, and ignores late and foreign ones", async (t) => {
  const { ring, receive, takeRings, takeAnswers, calls } = startCalls(t);
  await ring(3);
  assert.deepEqual(calls.currentRing, {
    meeting_hash: "m",
    call_id: callId(3),
    call_order: 3,
    call_epoch: "a",
    kind: "call",
    call_kind: undefined,
    caller_name: "Grace Hopper",
    expires_at: Date.now() + 60_000,
  });
  await ring(3);
  await ring(2);
  // The revision 5 is new, but call order 2 is below the 3 of the ringing call, so it does not
  // count as a later call and cannot replace it.
  await ring(5, { call_order: 2 });
  await ring(6, { workspace_id: 8 });
  await ring(7);
  assert.deepEqual(takeRings(), [callId(3), callId(7)]);

  const end = { generation: "a", call_id: callId(7), call_order: 7 };
  // The user is 42, so an answer by callee 43 leaves the ring alone. The next frame names the
  // right call but another meeting, and a ring ends only if both match.
  await receive("ring:accepted", { ...end, revision: 8, callee_user_id: 43 });
  await receive("ring:cancelled", { ...end, revision: 9, meeting_hash: "other" });
  assert.deepEqual(takeRings(), []);
  await receive("ring:declined", { ...end, revision: 10, callee_user_id: 42 });
  // The empty list of answers also shows that none of the frames so far made the notifier ask for
  // a snapshot.
  assert.deepEqual([takeRings(), takeAnswers()], [[undefined], []]);

  await ring(11);
  await receive("ring:canceled", { generation: "a", revision: 12, call_id: callId(1), call_order: 11 });
  assert.deepEqual([takeAnswers(), takeRings()], [[], [callId(11)]], "another call of the meeting ended");
});

test("lets a call ring for as long as the service does, but no longer than five minutes", async (t) => {
  const { ring, advance, takeRings, calls } = startCalls(t);
  // Only the difference of the two times counts: 46,000 − 1,000 rings for 45 s, and 400,000 is cut
  // to 300,000. With one of the times missing, the default of 60 s applies.
  const cases: [times: object, duration: number][] = [
    [{ started_at: 1000, expires_at: 46_000 }, 45_000],
    [{ started_at: 0, expires_at: 400_000 }, 300_000],
    [{ expires_at: 45_000 }, 60_000],
  ];
  for (const [index, [times, duration]] of cases.entries()) {
    // The number grows with each case, so that each ring has a newer revision and order than the
    // one before.
    await ring(index + 1, times);
    await advance(duration - 1);
    assert.ok(calls.currentRing);
    await advance(1);
    assert.equal(calls.currentRing, undefined);
  }
  takeRings();
  // The duration of −5000 is raised to 0, so the call is still reported and then expires at once.
  await ring(4, { started_at: 5000, expires_at: 0 });
  assert.deepEqual(takeRings(), [callId(4), undefined]);
});

test("reads the service's state instead of an event that it cannot place", async (t) => {
  const { ring, receive, service, takeAnswers, takeRings, calls } = startCalls(t);
  const active = [["call/active?call_identity=1", undefined]];
  // The malformed orders and the malformed id leave a partial identity. The undefined order gives
  // a valid identity that cannot be ranked against another call. Both cases lead to a snapshot
  // read, and nothing rings because `incoming` is null.
  const unplaced: object[] = [
    { call_order: 0 },
    { call_order: 1.5 },
    { call_order: "1" },
    { call_order: undefined },
    { call_id: "no-uuid" },
  ];
  for (const data of unplaced) {
    await ring(1, data);
    assert.deepEqual([takeAnswers(), takeRings()], [active, []], JSON.stringify(data));
  }
  await ring(2);
  const incoming = { meeting_hash: "m", call_id: callId(3), call_order: 1, caller: CALLER };
  service.incoming = incoming;
  service.snapshot = { generation: "b", revision: 1 };
  // The ringing call belongs to epoch "a", so a frame of epoch "b" cannot be compared with it and
  // the service is asked. Its call 3 replaces call 2 although its order is lower, because orders
  // count only within one epoch.
  await ring(3, { generation: "b", revision: 1, call_order: 1 });
  assert.deepEqual([takeAnswers(), takeRings()], [active, [callId(2), callId(3)]]);
  await receive("ring:cancelled", { generation: "a", revision: 9, call_id: callId(3), call_order: 1 });
  assert.deepEqual([takeAnswers(), takeRings()], [active, []], "an event of the earlier generation");

  service.snapshot = { generation: "b", revision: 2 };
  // A snapshot without an incoming call ends a ring of kind "call".
  service.incoming = null;
  assert.equal(await calls.reconcile(), true);
  assert.deepEqual(takeRings(), [undefined]);
});

test("accepts only a usable snapshot, and keeps an invitation that it does not mention", async (t) => {
  const { receive, service, calls, takeRings, ring } = startCalls(t);
  // Without generation and revision the ring is an invitation. A snapshot with no incoming call
  // does not end it, so the test clears it itself.
  await receive("ring", {});
  assert.deepEqual(takeRings(), ["invite"]);
  assert.equal(await calls.reconcile(), true);
  assert.deepEqual(takeRings(), []);
  calls.clear(calls.currentRing!);

  // In order: a foreign workspace, no `incoming` field, no meeting hash, a hash that does not fit
  // the pattern, an identity under another identity version, and a malformed call id.
  const unusable: [snapshot: object, incoming?: unknown][] = [
    [{ workspace_id: 8 }, null],
    [{}, undefined],
    [{}, { call_id: callId(1) }],
    [{}, { meeting_hash: "../x" }],
    [
      { generation: "a", revision: 1, call_identity_version: 2 },
      { meeting_hash: "m", call_id: callId(1) },
    ],
    [
      { generation: "a", revision: 1 },
      { meeting_hash: "m", call_id: "no-uuid" },
    ],
  ];
  for (const [snapshot, incoming] of unusable) {
    service.snapshot = snapshot;
    service.incoming = incoming as object;
    assert.equal(await calls.reconcile(), false, JSON.stringify([snapshot, incoming]));
  }
  await ring(5);
  // The snapshot leaves out the call order. The known ring has the same id and epoch, so its order
  // 5 is kept, and later frames can still be ranked against it.
  service.incoming = { meeting_hash: "m", call_id: callId(5) };
  service.snapshot = { generation: "a", revision: 5 };
  assert.equal(await calls.reconcile(), true);
  assert.equal(calls.currentRing?.call_order, 5);
  // Call 4 is older than the ringing call 5, so the snapshot counts as applied without replacing
  // the ring. The terminal of call 4 does not match the ring either.
  service.incoming = { meeting_hash: "m", call_id: callId(4), call_order: 4 };
  const terminals = [{ meeting_hash: "m", call_id: callId(4), call_order: 4 }];
  service.snapshot = { generation: "a", revision: 6, terminals };
  assert.equal(await calls.reconcile(), true);
  assert.equal(calls.currentRing?.call_id, callId(5));
  // `service.snapshot` holds this same array, so the next answer contains both terminals. The
  // revision is still 6, which shows that a snapshot of an equal revision is applied again.
  terminals.push({ meeting_hash: "m", call_id: callId(5), call_order: 5 });
  assert.equal(await calls.reconcile(), true);
  assert.equal(calls.currentRing, undefined);
});

test("gives concurrent snapshot requests one fresh answer", async (t) => {
  const { calls, service, takeAnswers } = startCalls(t);
  service.incoming = { meeting_hash: "m" };
  // The first call starts a read at once. The other two arrive during it, so its answer is dropped
  // and one more read serves all three: two requests, not three.
  const answers = [calls.reconcile(), calls.reconcile(), calls.reconcile()];
  assert.deepEqual(await Promise.all(answers), [true, true, true]);
  assert.equal(takeAnswers().length, 2);
});

test("plays a tone every two seconds while the service grants the lease", async (t) => {
  const { ring, receive, sound, service, advance, requests, calls } = startCalls(t);
  await ring(1);
  assert.deepEqual([sound.tones, sound.holds], [1, 1]);
  // Tones at 0, 2 and 4 s make three.
  await advance(4000);
  assert.equal(sound.tones, 3);
  service.isDown = true;
  await advance(4000);
  // The last lease was granted at 4 s for 6 s, and ends half a second earlier for safety.
  assert.equal(sound.tones, 5);
  // The lease ends at 9.5 s, so the tone due at 10 s is not played.
  await advance(10_000);
  assert.equal(sound.tones, 5);

  service.isDown = false;
  // The service can be reached again, but a lease of 0 ms grants no time to play in.
  service.lease = { lease_ms: 0 };
  await advance(4000);
  assert.equal(sound.tones, 5);
  service.lease = { lease_ms: 6000 };
  await advance(4000);
  assert.ok(sound.tones > 5);
  // Silencing releases the lease and the audio hold, but the call stays current. Call 2 below is
  // another call, so it is not covered by the silence and sounds at once.
  calls.silence(calls.currentRing!);
  const { tones } = sound;
  await advance(4000);
  assert.equal(requests.at(-1)!.body.release, true);
  assert.deepEqual([sound.tones, sound.holds], [tones, 0]);

  await ring(2);
  assert.equal(sound.tones, tones + 1);
  sound.isAllowed = false;
  calls.refreshRinger();
  await advance(4000);
  assert.deepEqual([sound.tones, sound.holds], [tones + 1, 0]);
  sound.isAllowed = true;
  // The ring has to go first, because an invitation does not replace a ringing call. Sound is
  // allowed again, so the silence that follows is due to the kind of the ring.
  calls.clear(calls.currentRing!);
  await receive("ring", {});
  await advance(4000);
  assert.equal(sound.tones, tones + 1, "invitations are silent");
});

test("accepts and declines on the service, and rings on if accepting fails", async (t) => {
  const { ring, receive, calls, service, sound, takeAnswers, takeRings, advance } = startCalls(t);
  await ring(1);
  const first = calls.currentRing!;
  service.isDown = true;
  takeRings();
  assert.equal(await calls.accept(first), "failed");
  await advance();
  // The ring itself never changed. accept reports it a second time after the failure.
  assert.deepEqual(takeRings(), [callId(1)], "the card comes back");
  service.isDown = false;
  const { tones } = sound;
  await advance(4000);
  assert.ok(sound.tones > tones);

  takeAnswers();
  assert.equal(await calls.accept(first), "answered");
  // The first accept cleared the ring, so this one returns without a request. That is why call 1
  // appears only once in the list below.
  assert.equal(await calls.accept(first), "superseded");
  service.applied = false;
  await ring(2);
  assert.equal(await calls.accept(calls.currentRing!), "ended");
  await ring(3);
  // Not awaited, so that call 4 starts while the accept of call 3 is still open. The outcome then
  // no longer concerns the ringing call.
  const outcome = calls.accept(calls.currentRing!);
  await ring(4);
  assert.equal(await outcome, "superseded");
  await calls.decline(calls.currentRing!);
  assert.deepEqual(takeRings().at(-1), undefined);

  // This ring has an ordering but no call id, so it is a call that is answered on the path without
  // "v2" and without a body.
  await receive("ring", { generation: "a", revision: 9 });
  await calls.accept(calls.currentRing!);
  await receive("ring", { generation: "a", revision: 10 });
  await calls.decline(calls.currentRing!);
  assert.deepEqual(takeAnswers(), [
    ["m/call/v2/accept", callId(1)],
    ["m/call/v2/accept", callId(2)],
    ["m/call/v2/accept", callId(3)],
    ["m/call/v2/decline", callId(4)],
    ["m/call/accept", undefined],
    ["m/call/decline", undefined],
  ]);
});

test("an accept whose response was lost opens the call, unless another device took it", async (t) => {
  const { ring, receive, calls, service, takeAnswers, requests } = startCalls(t);
  // The rounds use calls 1 and 3 with revisions 1 and 3, which leaves revisions 2 and 4 for the
  // accepted frames.
  for (const [number, applied] of [true, false].entries()) {
    const call = { generation: "a", call_id: callId(2 * number + 1), call_order: 2 * number + 1 };
    await ring(call.call_order);
    requests.length = 0;
    service.applied = applied;
    // The frame ends the ring while the accept is still open. The accept is sent again all the
    // same, because the ring epoch counts only calls that start, not those that end.
    service.loseResponse = () =>
      void receive("ring:accepted", { ...call, revision: call.call_order + 1, callee_user_id: 42 });
    assert.equal(await calls.accept(calls.currentRing!), applied ? "answered" : "ended");
    const accepts = requests.filter(({ url }) => url.endsWith("/accept"));
    // Both requests must name the same device, or the service could not tell a repeated accept
    // from one by another device.
    assert.equal(accepts[0]!.body.answer_device, accepts[1]!.body.answer_device);
    assert.equal(takeAnswers().length, 2);
  }
});

test("repeats neither an accept that times out nor a decline", async (t) => {
  const { ring, calls, service, takeAnswers, advance } = startCalls(t);
  await ring(1);
  takeAnswers();
  service.isSilent = true;
  const outcome = calls.accept(calls.currentRing!);
  // Long enough for the request to time out, and short of the 60 s after which the ring would
  // expire. The call therefore still rings and can be declined below.
  await advance(10_000);
  assert.equal(await outcome, "failed");
  service.isSilent = false;
  service.isDown = true;
  // The connection breaks here, which would make an accept go out again, but decline sends its
  // request once and only logs the failure.
  await calls.decline(calls.currentRing!);
  assert.deepEqual(takeAnswers(), [
    ["m/call/v2/accept", callId(1)],
    ["m/call/v2/decline", callId(1)],
  ]);
});

test("builds the URL that joins a call", () => {
  const base = "https://acme.palvix.example/meetings/m/live?";
  assert.equal(
    buildLiveCallUrl(TARGET.serverUrl, "m", "voice"),
    `${base}autojoin=true&call=voice&prejoin=skip`,
  );
  // Without a call kind the URL leaves out `autojoin` and `call`, and keeps only `prejoin`.
  assert.equal(buildLiveCallUrl(TARGET.serverUrl, "m", undefined), `${base}prejoin=skip`);
});
