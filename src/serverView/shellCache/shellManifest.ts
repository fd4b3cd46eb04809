import * as z from "zod/mini";
import { assetExtension, parseManifestAsset } from "./shellAssetKeys.ts";
import { SHELL_PATTERN } from "./shellDocumentUrls.ts";

/* The files that describe an origin's web shell: the version file and the precache manifest. */

export const SHELL_VERSION_PATH = "/version.json";
export const PARTIAL_BUILD_SUFFIX = ".partial";

/** The tiers that are downloaded, in this order. */
export const SHELL_WARM_TIERS = ["shell", "daily", "rest"] as const;
const SHELL_MANIFEST_TIERS = [...SHELL_WARM_TIERS, "heavy", "ondemand"] as const;

export type ShellWarmTier = (typeof SHELL_WARM_TIERS)[number];
type ShellTier = (typeof SHELL_MANIFEST_TIERS)[number];

/*
 * Several times what the largest web applications have, so that a faulty or hostile manifest cannot fill the memory,
 * or the disk with tiny files that each take a whole block.
 */
const MAX_ASSETS = 50_000;
const MAX_SHELL_PATTERNS = 2000;

const BUILD_ID_PATTERN = /^[a-z0-9][a-z0-9._-]{0,127}$/;
const PACK_PATH = /^\/_next\/static\/precache\/[0-9a-f]{32}\.br$/;

/** A build id becomes a folder name as it is. */
export function isValidShellBuildId(id: string): boolean {
  return BUILD_ID_PATTERN.test(id) && !id.endsWith(PARTIAL_BUILD_SUFFIX);
}

function mapTiers<Tier extends ShellTier, Value>(tiers: readonly Tier[], toValue: (tier: Tier) => Value) {
  return Object.fromEntries(tiers.map((tier) => [tier, toValue(tier)])) as Record<Tier, Value>;
}

export const shellBuildIdSchema = z.string().check(z.refine(isValidShellBuildId));
export const shellVersionSchema = z.object({ buildId: shellBuildIdSchema });

const amount = z.int().check(z.nonnegative());
const packList = z.optional(z.array(z.object({ path: z.string(), bytes: amount, count: amount })));

const shellManifestSchema = z.object({
  buildId: shellBuildIdSchema,
  assets: z.array(z.string()).check(z.maxLength(MAX_ASSETS)),
  sizes: z.array(amount),
  tiers: z.object(mapTiers(SHELL_MANIFEST_TIERS, () => z.array(amount))),
  packs: z.optional(z.object(mapTiers(SHELL_WARM_TIERS, () => packList))),
  contentTypes: z.record(z.string(), z.string()),
  shells: z.optional(
    z.array(z.string().check(z.regex(SHELL_PATTERN))).check(z.maxLength(MAX_SHELL_PATTERNS)),
  ),
});

type PublishedManifest = z.infer<typeof shellManifestSchema>;

/** One resource that holds several assets, laid end to end without any framing. */
export interface ShellPack {
  readonly path: string;
  readonly assets: readonly string[];
  readonly sizes: readonly number[];
}

export interface ShellManifest {
  readonly buildId: string;
  readonly assets: readonly string[];
  readonly sizeByKey: ReadonlyMap<string, number>;
  /** An asset without a type is downloaded, but never served. */
  readonly typeByKey: ReadonlyMap<string, string>;
  readonly tiers: Readonly<Record<ShellTier, readonly string[]>>;
  readonly packs: Readonly<Record<ShellWarmTier, readonly ShellPack[]>>;
  /** The document patterns, in matching order. */
  readonly shells: readonly string[];
}

/** Returns undefined if `raw` is not a consistent manifest of the expected build. */
export function normalizeShellManifest(raw: unknown, expectedBuildId: string): ShellManifest | undefined {
  const published = shellManifestSchema.safeParse(raw).data;
  if (published?.buildId !== expectedBuildId || !hasValidAssetInventory(published)) return undefined;
  const tiers = groupTiers(published);
  if (!tiers) return undefined;
  const { buildId, assets, shells = [] } = published;
  return {
    buildId,
    assets,
    ...buildAssetLookups(published),
    tiers,
    packs: normalizePacks(published),
    shells,
  };
}

function hasValidAssetInventory({ assets, sizes }: PublishedManifest): boolean {
  if (assets.length === 0 || sizes.length < assets.length) return false;
  return new Set(assets).size === assets.length && assets.every(parseManifestAsset);
}

/** Returns undefined unless every asset is in exactly one tier, once. */
function groupTiers({ assets, tiers }: PublishedManifest): ShellManifest["tiers"] | undefined {
  const listed = SHELL_MANIFEST_TIERS.flatMap((tier) => tiers[tier]);
  if (listed.length !== assets.length || new Set(listed).size !== assets.length) return undefined;
  if (listed.some((index) => index >= assets.length)) return undefined;
  return mapTiers(SHELL_MANIFEST_TIERS, (tier) => tiers[tier].map((index) => assets[index]!));
}

function buildAssetLookups({ assets, sizes, contentTypes }: PublishedManifest) {
  const typeByExtension = new Map(Object.entries(contentTypes));
  const sizeByKey = new Map<string, number>();
  const typeByKey = new Map<string, string>();
  for (const [index, key] of assets.entries()) {
    sizeByKey.set(key, sizes[index]!);
    const type = typeByExtension.get(assetExtension(key));
    if (type) typeByKey.set(key, type);
  }
  return { sizeByKey, typeByKey };
}

/** Packs only save requests, so an invalid one drops them all and leaves the manifest usable. */
function normalizePacks({ assets, sizes, tiers, packs }: PublishedManifest): ShellManifest["packs"] {
  const createEmpty = () => mapTiers(SHELL_WARM_TIERS, (): ShellPack[] => []);
  const normalized = createEmpty();
  for (const tier of SHELL_WARM_TIERS) {
    let start = 0;
    for (const { path, bytes, count } of packs?.[tier] ?? []) {
      const run = tiers[tier].slice(start, start + count);
      if (!PACK_PATH.test(path) || bytes === 0 || count < 1 || run.length < count) return createEmpty();
      normalized[tier].push({
        path,
        assets: run.map((at) => assets[at]!),
        sizes: run.map((at) => sizes[at]!),
      });
      start += count;
    }
  }
  return normalized;
}
