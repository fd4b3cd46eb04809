/*
 * Checks which requests a prewarm sends, and when it may send them again, against a mocked session
 * `fetch` and a mocked clock. Each test uses its own name as the partition, so the timestamps that
 * the module keeps per partition do not leak between tests.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { session } from "electron";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { hangUntilAborted, mockClock, recordLog } from "../../testing/accounts/testPartitions.ts";
import { prewarmWorkspaceOnboardingPages } from "./onboardingPrewarm.ts";

const PAGE = "https://palvix.test/workspace/create";

function servePage(t: TestContext, html: string, getAsset: (init: RequestInit) => Promise<Response>) {
  recordLog(t);
  const fetched: string[] = [];
  t.mock.method(session.fromPartition(t.name), "fetch", async (url: string, init: RequestInit) => {
    // A request with credentials or followed redirects is logged with a prefix, which makes the
    // comparison of URLs fail.
    fetched.push(init.credentials === "omit" && init.redirect === "error" ? url : `unsafe ${url}`);
    return url === PAGE ? new Response(html) : getAsset(init);
  });
  // Only the last URL is expected to be fetched; the plain HTTP one and the subdomain must be
  // skipped.
  const urls = ["http://palvix.test/settings", "https://team.palvix.test/", PAGE];
  const prewarm = () => prewarmWorkspaceOnboardingPages({ partition: t.name, urls });
  return { fetched, prewarm, advanceTime: mockClock(t) };
}

const listAssets = (count: number) => Array.from({ length: count }, (_, index) => `/assets/${index}.js`);

test("fetches a page's first 300 distinct static files, at most every 15 minutes", async (t) => {
  const wanted = ["/_next/static/a.css", ...listAssets(400)];
  const ignored = ["//cdn.example/assets/a.js", "https://cdn.example/assets/a.js", "/api/a", "/assets/a b"];
  // The first wanted path appears twice, to show that a duplicate does not use up one of the 300
  // places.
  const html = [...ignored, wanted[0], ...wanted].map((path) => `<link href="${path}">`).join("");
  const { fetched, prewarm } = servePage(t, html, () => Promise.reject(new Error("missing")));
  await prewarm();
  assert.deepEqual(fetched.splice(0), [
    PAGE,
    ...wanted.slice(0, 300).map((path) => new URL(path, PAGE).href),
  ]);
  // Every file fetch above was rejected, yet the page still counts as prewarmed until the full 15
  // minutes have passed.
  t.mock.timers.tick(15 * MS_PER_MINUTE - 1);
  await prewarm();
  assert.equal(fetched.length, 0);
  t.mock.timers.tick(1);
  await prewarm();
  assert.equal(fetched[0], PAGE);
});

test("fetches six files at a time, and may try again at once after a timeout", async (t) => {
  const { fetched, prewarm, advanceTime } = servePage(
    t,
    JSON.stringify(listAssets(10)),
    async ({ signal }) => {
      signal?.throwIfAborted();
      return hangUntilAborted(signal);
    },
  );
  for (let round = 1; round <= 2; round += 1) {
    const prewarming = prewarm();
    await advanceTime(29_999);
    // The page itself plus six of its ten files; the other four wait for a free slot.
    assert.equal(fetched.length, 7);
    await advanceTime(1);
    await prewarming;
    fetched.length = 0;
  }
});
