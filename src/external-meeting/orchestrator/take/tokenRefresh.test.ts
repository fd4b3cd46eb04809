/*
 * Checks that the renewal is timed by the service's clock and not by the local one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { synchronizeServiceTime } from "../../../palvix/api/serviceTime.ts";
import { createAccessToken, ISSUED_AT } from "../../../testing/accounts/tokenFixtures.ts";
import type { Take } from "./take.ts";
import { TokenRefresh } from "./tokenRefresh.ts";

test("renews the token two minutes before it expires, also if the local clock is ahead", (t) => {
  // The mocked timers cover only `setTimeout` and `Date`, so this clock is held still separately.
  t.mock.method(performance, "now", () => 0);
  const accessToken = createAccessToken([{ userId: 1, userHash: "ada" }], { exp: ISSUED_AT + 600 });
  for (const aheadSeconds of [0, 3600]) {
    t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: (ISSUED_AT + aheadSeconds) * 1000 });
    // The service's time is the same in both rounds. By the local clock of the second, the token
    // would have expired 3000 seconds ago.
    synchronizeServiceTime(new Date(ISSUED_AT * 1000).toUTCString());
    const take = { accessToken, ended: new AbortController().signal } as Partial<Take> as Take;
    const refresh = new TokenRefresh({
      take,
      captureWindow: { reauthenticate: async () => {} },
      stop: async () => {},
    });
    // The timer looks the method up when it fires, so it reaches this mock.
    const renewals = t.mock.method(refresh, "refreshTranscriptionToken", async () => {}).mock;
    refresh.scheduleTranscriptionTokenRefresh();
    // 600 seconds are 10 minutes, less 2 of leeway: nothing may happen one millisecond before 8
    // minutes.
    t.mock.timers.tick(8 * MS_PER_MINUTE - 1);
    assert.equal(renewals.callCount(), 0);
    t.mock.timers.tick(1);
    assert.equal(renewals.callCount(), 1);
    t.mock.timers.reset();
  }
});
