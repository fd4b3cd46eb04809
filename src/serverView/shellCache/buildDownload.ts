/*
 * Downloads one build of the web application into the store, working from the manifest that the
 * origin publishes for it. The flow is strictly ordered: the manifest is validated, disk space is
 * checked, the build is begun, the tiers are filled one after another, and only then is the build
 * completed. Within a tier, packs go first because one request can bring many files, and whatever
 * is still absent is fetched singly. What is missing is always asked of the store rather than
 * remembered, which is what lets an interrupted download continue.
 */
import { discardBody } from "../../lang/discardBody.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { freeDiskBytes } from "../../platform/files/diskSpace.ts";
import { writeFileAtomic } from "./shellFiles.ts";
import {
  normalizeShellManifest,
  SHELL_WARM_TIERS,
  type ShellManifest,
  type ShellPack,
  type ShellWarmTier,
} from "./shellManifest.ts";
import { ByteReader, fetchJson, fetchPublic, readAtMost, type ShellWarmTarget } from "./shellRequests.ts";
import type { ShellStore } from "./shellStore.ts";
import type { WarmPacing } from "./warmPacing.ts";

const logger = createLogger("shell-store");

const REQUEST_TIMEOUT_MS = 60_000;
const MAX_FILE_BYTES = 64 * 1024 * 1024;
const MIN_FREE_DISK_BYTES = 256 * 1024 * 1024;
/**
 * A pack is requested only if at least this share of its members is missing. With 8 members the
 * threshold is 2, so a single missing file is left to its own request.
 */
const PACK_MIN_MISSING_FRACTION = 0.25;

/** One run of the warmer, for the build that the target's origin has named as live. */
export interface Warm {
  readonly store: ShellStore;
  readonly pacing: WarmPacing;
  readonly target: ShellWarmTarget;
  readonly buildId: string;
  /** Documents that the origin cannot provide. Kept over the warms of a run, so that each is requested once. */
  readonly unavailableDocuments: Set<string>;
}

interface Download extends Warm {
  readonly manifest: ShellManifest;
}

/**
 * Downloads and completes the build, reusing the files of an interrupted download. Returns its manifest, or
 * undefined if the disk is too full.
 */
export async function downloadBuild(warm: Warm): Promise<ShellManifest | undefined> {
  const { store, target, buildId } = warm;
  const raw = await fetchJson(target, `/app-shell-precache.json?build=${encodeURIComponent(buildId)}`);
  const manifest = normalizeShellManifest(raw, buildId);
  if (!manifest) {
    logger.warn("rejected an invalid shell manifest", { buildId });
    throw new Error("invalid manifest");
  }
  const download = { ...warm, manifest };
  if (!(await hasRoom(download))) return undefined;
  // The store receives the manifest as it was fetched, while the code here works with the
  // normalized one.
  await store.beginBuild(buildId, raw);
  // A tier that stays incomplete throws, so later tiers are not started and the build is never
  // marked complete.
  for (const tier of SHELL_WARM_TIERS) await downloadTier(download, tier);
  await store.completeBuild(buildId);
  return manifest;
}

function sizeOf({ manifest }: Download, key: string): number {
  const size = manifest.sizeByKey.get(key);
  if (size === undefined) throw new Error("key is not in the manifest");
  return size;
}

async function findMissing(download: Download, keys: readonly string[]): Promise<string[]> {
  const { store, buildId } = download;
  const missing: string[] = [];
  // One at a time, so that a large build leaves Node's file threads free for the rest of the application.
  for (const key of keys) {
    if (!(await store.hasAssetFile(buildId, key, sizeOf(download, key)))) missing.push(key);
  }
  return missing;
}

/**
 * Counts only files not yet stored, so resuming a download needs less space than starting it. With
 * 100 MiB missing, 356 MiB must be free. If the free space cannot be determined, the download goes
 * ahead.
 */
async function hasRoom(download: Download): Promise<boolean> {
  const keys = SHELL_WARM_TIERS.flatMap((tier) => download.manifest.tiers[tier]);
  const missing = await findMissing(download, keys);
  const neededBytes = missing.reduce((sum, key) => sum + sizeOf(download, key), 0);
  const freeBytes = await freeDiskBytes(await download.store.getVolumePath());
  if (freeBytes === undefined || freeBytes >= neededBytes + MIN_FREE_DISK_BYTES) return true;
  logger.info("warm skipped: low disk space", { neededBytes });
  return false;
}

async function downloadTier(download: Download, tier: ShellWarmTier): Promise<void> {
  const { manifest, pacing } = download;
  for (const pack of manifest.packs[tier]) {
    await pacing.waitUntilQuiet();
    await fetchPack(download, pack);
  }
  // Looked up again after the packs, since any of them may have been skipped or have ended early.
  for (const key of await findMissing(download, manifest.tiers[tier])) {
    await pacing.waitUntilQuiet();
    await fetchFile(download, key);
  }
  const missing = await findMissing(download, manifest.tiers[tier]);
  if (missing.length > 0) throw new Error(`tier ${tier} incomplete`);
}

async function fetchFile(download: Download, key: string): Promise<void> {
  const { store, pacing, target, buildId } = download;
  await pacing.paceRequest();
  const size = sizeOf(download, key);
  // Checked before the request, so an oversized file costs no traffic.
  if (size > MAX_FILE_BYTES) throw new Error("asset is larger than the cap");
  const response = await fetchPublic(target, key, REQUEST_TIMEOUT_MS);
  if (response.status !== 200 || !response.body) {
    discardBody(response);
    throw new Error(`asset HTTP ${response.status}`);
  }
  await writeFileAtomic(store.partialAssetFile(buildId, key), await readExactly(response, size));
}

/**
 * Accepts a body only at exactly the listed size, so neither a truncated nor an overlong answer
 * reaches the disk.
 */
async function readExactly(response: Response, size: number): Promise<Uint8Array> {
  const bytes = await readAtMost(response, size);
  if (!bytes) throw new Error("asset is longer than the manifest says");
  if (bytes.length !== size) throw new Error("asset length differs from the manifest");
  return bytes;
}

/** A pack that fails is only logged: its missing members are then fetched one by one. */
async function fetchPack(download: Download, pack: ShellPack): Promise<void> {
  // This stands outside the `try`, so an oversized member fails the whole download instead of just
  // this pack.
  if (pack.sizes.some((size) => size > MAX_FILE_BYTES)) throw new Error("pack member has no usable length");
  const missing = new Set(await findMissing(download, pack.assets));
  if (missing.size < pack.assets.length * PACK_MIN_MISSING_FRACTION) return;
  try {
    await download.pacing.paceRequest();
    const response = await fetchPublic(download.target, pack.path, REQUEST_TIMEOUT_MS);
    if (!response.body || !isPackResponse(response)) {
      discardBody(response);
      throw new Error(`pack answered ${response.status}`);
    }
    await unpack(download, pack, missing, new ByteReader(response.body));
  } catch (error) {
    logger.warn("pack skipped, files will load alone", error);
  }
}

/**
 * All three conditions must hold, because the body is cut up purely by the manifest's sizes. An
 * HTML page answered with status 200, for example, is refused here.
 */
function isPackResponse({ status, headers }: Response): boolean {
  const isBrotli = headers.get("content-encoding") === "br";
  return status === 200 && isBrotli && headers.get("content-type") === "application/octet-stream";
}

async function unpack(download: Download, pack: ShellPack, missing: ReadonlySet<string>, body: ByteReader) {
  const { store, pacing, buildId } = download;
  try {
    for (const key of pack.assets) {
      const size = sizeOf(download, key);
      // Members lie back to back in the order of `pack.assets`, so even those already stored must
      // be read to reach the next one.
      const bytes = await body.take(size);
      if (bytes.length < size) throw new Error("pack is shorter than its index");
      if (!missing.has(key)) continue;
      await pacing.waitUntilQuiet();
      await writeFileAtomic(store.partialAssetFile(buildId, key), bytes);
    }
    // Files written before this error stay in place, and the tier's next lookup finds them.
    if ((await body.take(1)).length > 0) throw new Error("pack is longer than its index");
  } finally {
    body.release();
  }
}
