/*
 * Loads hosted pages ahead of time, finds the static files that they mention, and downloads those
 * so that a later visit finds them in the HTTP cache. Pages are handled one after another, each
 * with its own deadline, while the files of a page are fetched in parallel under a limit. A
 * timestamp per partition and page holds back repeats, and is dropped when an attempt fails.
 */
import { type Session, session as sessions } from "electron";
import { createConcurrencyLimiter } from "../../lang/concurrency.shared.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { isRecent, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { withAbortDeadline } from "../../lang/withAbortDeadline.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { readBoundedTextResponse } from "../api/responseBodies.ts";
import { parseAuthorityUrl } from "./onboardingLanes.ts";

const logger = createLogger("ui/workspaceOnboardingView");

const PREWARM_INTERVAL_MS = 15 * MS_PER_MINUTE;
const PREWARM_MAX_ASSETS = 300;
const PREWARM_CONCURRENCY = 6;
/** For a page and all its files together. */
const PREWARM_TIMEOUT_MS = 30_000;
const PREWARM_MAX_HTML_BYTES = 1_048_576;
const PREWARM_MAX_ASSET_BYTES = 16_777_216;

/** Only root-relative paths match, so every file is on the page's own origin. */
const QUOTED_ASSET_PATH = /["'](\/(?:_next\/static|assets)\/[^"'\s<>]*)(?=["'])/g;

/** Keyed by partition and page URL. */
const lastPrewarmAt = new Map<string, number>();

/** Fetches the pages' static files into the partition's HTTP cache. Only an optimisation: never rejects. */
export async function prewarmWorkspaceOnboardingPages({
  partition,
  urls,
}: {
  readonly partition: string;
  readonly urls: readonly string[];
}): Promise<void> {
  // URLs that `parseAuthorityUrl` does not accept become empty arrays and vanish from the loop.
  for (const url of urls.flatMap((text) => parseAuthorityUrl(text) ?? [])) {
    const key = `${partition}\0${url.href}`;
    if (isRecent(lastPrewarmAt.get(key) ?? -Infinity, PREWARM_INTERVAL_MS)) continue;
    // Set before the first await, so an overlapping call for the same page skips it instead of
    // fetching everything twice.
    lastPrewarmAt.set(key, Date.now());
    try {
      await withAbortDeadline(PREWARM_TIMEOUT_MS, (signal) =>
        prewarmPage(sessions.fromPartition(partition), url, signal),
      );
    } catch (error) {
      // Lets the next call retry at once instead of waiting out the interval.
      lastPrewarmAt.delete(key);
      const details = { path: url.pathname, message: getErrorMessage(error) };
      logger.info("[onboarding] Could not prewarm a hosted page", details);
    }
  }
}

async function prewarmPage(session: Session, url: URL, signal: AbortSignal): Promise<void> {
  const startedAt = Date.now();
  const get = (target: string) => session.fetch(target, { credentials: "omit", redirect: "error", signal });
  const response = await get(url.href);
  // Returns normally, so the timestamp stays and an error status is not retried until the interval
  // ends.
  if (!response.ok) return;
  const html = await readBoundedTextResponse(
    response,
    PREWARM_MAX_HTML_BYTES,
    () => new Error("Prewarm page exceeds its byte limit"),
  );

  const assets = collectAssetUrls(html, url.origin);
  const limit = createConcurrencyLimiter(PREWARM_CONCURRENCY);
  // One missing or oversized file must not stop the others, so individual failures are ignored
  // here.
  await Promise.allSettled(assets.map((asset) => limit(() => get(asset).then(drainBody))));
  // `allSettled` also hides aborts. Without this check a timeout would be logged as a success and
  // would keep its timestamp.
  signal.throwIfAborted();
  const details = { path: url.pathname, assets: assets.length, durationMs: Date.now() - startedAt };
  logger.info("[onboarding] Prewarmed hosted page assets", details);
}

function collectAssetUrls(html: string, origin: string): string[] {
  const urls = html.matchAll(QUOTED_ASSET_PATH).map(([, path = ""]) => new URL(path, origin).href);
  // Duplicates go before the cut, so the limit counts distinct files, in the order in which the
  // page first mentions them.
  return [...new Set(urls)].slice(0, PREWARM_MAX_ASSETS);
}

/** Chromium caches a response only if its body is read to the end. */
async function drainBody({ body }: Response): Promise<void> {
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.byteLength;
    // The limit applies to each file separately and is checked after each chunk; a file of exactly
    // 16,777,216 bytes passes.
    if (size > PREWARM_MAX_ASSET_BYTES) throw new Error("Prewarm asset exceeds its byte limit");
  }
}
