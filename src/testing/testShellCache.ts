/*
 * Builds a shell cache store and warmer over a temporary folder, with an in-memory origin in place
 * of the network. Tests call `publish` to fill the `answers` map, then `warm`; the session's
 * `fetch` looks up each path there and records it in `requests`. Timers are mocked but file
 * operations are real, so `finish` keeps ticking the clock until the work settles.
 */
import { globSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { DEVELOPMENT_ROOT } from "../palvixProtocol/serviceHostNames.shared.ts";
import type { ShellWarmTarget } from "../serverView/shellCache/shellRequests.ts";
import { ShellStore } from "../serverView/shellCache/shellStore.ts";
import { ShellStoreWarmer } from "../serverView/shellCache/shellWarmer.ts";
import { recordLog } from "./accounts/testPartitions.ts";
import { flush } from "./testFetch.ts";

export const GROUP = DEVELOPMENT_ROOT;
export const ORIGIN = `https://larkspur.${GROUP}`;
export const PACK = `/_next/static/precache/${"a".repeat(32)}.br`;

export const assetKey = (index: number) => `/_next/static/${index}.js`;

/** Seven assets of four bytes each: five in a pack, one alone and one that is never downloaded. */
export function createManifest(buildId: string, changes: object = {}) {
  // `changes` replaces whole top-level keys, so an override of `tiers` must list each tier it
  // still needs.
  return {
    buildId,
    assets: Array.from({ length: 7 }, (_, index) => assetKey(index)),
    sizes: Array(7).fill(4),
    tiers: { shell: [0, 1, 2, 3, 4], daily: [5], rest: [], heavy: [6], ondemand: [] },
    packs: { shell: [{ path: PACK, bytes: 9, count: 5 }] },
    contentTypes: { js: "text/javascript" },
    shells: ["/start", "/login", "/chats/*"],
    ...changes,
  };
}

/**
 * The five shell assets joined in index order. Each is four bytes, such as "js 0", which matches
 * `sizes` and makes 20 bytes in all.
 */
export const PACK_CONTENT = "js 0js 1js 2js 3js 4";

/**
 * A constructed `Response` doesn't decode its body, so the text stays readable despite the "br"
 * header.
 */
export const answerPack = (body: string | ReadableStream) =>
  new Response(body, { headers: { "content-encoding": "br", "content-type": "application/octet-stream" } });

export const answerDocument = (buildId: string, headers: Record<string, string> = {}, rest = "") =>
  new Response(`<META content='${buildId}' name="zorbel-build-id">${rest}`, {
    headers: { "content-type": "text/html", ...headers },
  });

/** A store in a temporary folder, a warmer, and an origin that answers from `answers`. Mocks the clock. */
export function createTestShellCache(test: TestContext) {
  test.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1_800_000_000_000 });
  const folder = mkdtempSync(join(tmpdir(), "zorbel-shell-test-"));
  test.after(() => rmSync(folder, { recursive: true, force: true }));
  const volume = join(folder, "cache");
  // Holds functions because a `Response` body can be read only once, and a path may be requested
  // repeatedly.
  const answers = new Map<string, () => Response>();
  const requests: { path: string; init: RequestInit | undefined; at: number }[] = [];
  const session = {
    async fetch(url: unknown, init?: RequestInit) {
      // Drops the origin but keeps the query, so the manifest is found under its "?build=" key.
      const path = String(url).slice(new URL(String(url)).origin.length);
      requests.push({ path, init, at: Date.now() });
      return answers.get(path)?.() ?? new Response(null, { status: 404 });
    },
  };
  // The warmer's callback reads this object on each call, so a test can change `isBusy` midway.
  const machine = { isBusy: false };
  const store = new ShellStore(volume);
  const warmer = new ShellStoreWarmer(store, () => machine.isBusy);
  const target: ShellWarmTarget = { session, origin: ORIGIN, group: GROUP };

  // A second build replaces the version and document answers, while the earlier manifest stays
  // available under its own build id.
  function publish(buildId: string, manifestChanges?: object): void {
    const manifest = createManifest(buildId, manifestChanges);
    answers.set("/version.json", () => Response.json({ buildId }));
    answers.set(`/app-shell-precache.json?build=${buildId}`, () => Response.json(manifest));
    answers.set(PACK, () => answerPack(PACK_CONTENT));
    for (let index = 0; index < 7; index += 1)
      answers.set(assetKey(index), () => new Response(`js ${index}`));
    for (const path of ["/start", "/chats/__static"]) answers.set(path, () => answerDocument(buildId));
  }

  /** Lets the mocked clock run while real file operations finish. */
  async function runUntil(isDone: () => boolean): Promise<void> {
    // Checks before each tick, so work that needs no timer leaves the clock unmoved.
    for (await flush(); !isDone(); await flush()) test.mock.timers.tick(10);
  }

  async function finish<Result>(work: Promise<Result>): Promise<Result> {
    let isSettled = false;
    // `allSettled` also ends the loop when `work` rejects; returning `work` then passes the
    // rejection to the caller.
    void Promise.allSettled([work]).then(() => {
      isSettled = true;
    });
    await runUntil(() => isSettled);
    return work;
  }

  return {
    volume,
    store,
    warmer,
    target,
    machine,
    answers,
    requests,
    log: recordLog(test),
    publish,
    runUntil,
    finish,
    warm: (changes?: Partial<ShellWarmTarget>) => finish(warmer.warm({ ...target, ...changes })),
    // Empties `requests`, so the next call lists only later ones.
    takePaths: () => requests.splice(0).map(({ path }) => path),
    /** Lists the files in and beside the cache. */
    listFiles: () =>
      globSync(["**", "**/.*"], { cwd: folder })
        .map((name) => ({ name, stats: statSync(join(folder, name)) }))
        .filter(({ stats }) => stats.isFile()),
  };
}
