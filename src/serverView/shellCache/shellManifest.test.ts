/*
 * Checks the rules that decide what a stored web shell may contain: asset keys, build ids, the
 * manifest and the paths that count as documents. Most manifest tests replace a few fields of one
 * valid fixture and look at what normalizeShellManifest returns. Undefined means that the whole
 * manifest is refused, while invalid packs only leave the pack lists empty. The URL tests filter
 * accepted and refused entries together, so one comparison catches both a lost and a leaked entry.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assetKey, createManifest, ORIGIN, PACK } from "../../testing/testShellCache.ts";
import { parseManifestAsset } from "./shellAssetKeys.ts";
import { isShellDocumentUrl, matchShell } from "./shellDocumentUrls.ts";
import { isValidShellBuildId, normalizeShellManifest } from "./shellManifest.ts";

/**
 * The expected build id stays "one", so only a case that changes buildId can fail on the mismatch.
 */
const normalize = (changes: object) => normalizeShellManifest(createManifest("one", changes), "one");
const { tiers, assets } = createManifest("one");

test("only canonical URLs of immutable or revisioned assets are keys", () => {
  const revision = `__zorbel_asset=${"f".repeat(64)}`;
  const accepted = [
    "/_next/static/a.js?any=thing",
    "/assets/start/a.css",
    "/assets/contracts/chunks/a.js",
    "/assets/contracts/a.js?build=1",
    `/favicon.ico?${revision}`,
    `/sounds/a%20b.mp3?${revision}`,
  ];
  // Several entries are one step away from a valid key: `?build=` has an empty value, and the
  // revision is followed by a second parameter.
  const refused = [
    "_next/static/a.js",
    "//evil.example/_next/static/a.js",
    "/_next/static/../../api/me",
    "/_next/static/%2e%2e/a.js",
    "/_next/static/a b.js",
    "/_next/static/a.js#part",
    "/assets/contracts/a.js?build=",
    "/assets/a.png",
    `/assets/a.png?${revision}&size=2`,
    `/assets/a.html?${revision}`,
    `/assets/store-evidence/a.png?${revision}`,
    `/api/me?${revision}`,
  ];
  assert.deepEqual([...accepted, ...refused].filter(parseManifestAsset), accepted);
});

test("a build id cannot name another folder", () => {
  // "a.partial" fits the pattern and is refused only for its suffix. The last id has 129
  // characters, one more than the pattern takes.
  const ids = ["1.2_b-c", "..", "a/../b", "a\\b", "A", "a.partial", "a\n", "", "a".repeat(129)];
  assert.deepEqual(ids.filter(isValidShellBuildId), ["1.2_b-c"]);
});

test("an inconsistent manifest is refused", () => {
  // Schema checks and cross-checks are both covered: 2 ** 53 is one above the largest safe
  // integer, which z.int refuses, while a repeated asset passes the schema and fails the Set
  // comparison.
  const cases = {
    "another build": { buildId: "two" },
    "too few sizes": { sizes: [4] },
    "a negative size": { sizes: Array(7).fill(-1) },
    "an unsafe size": { sizes: Array(7).fill(2 ** 53) },
    "a repeated asset": { assets: assets.with(1, assetKey(0)) },
    "an uncacheable asset": { assets: assets.with(1, "/api/me") },
    "a missing tier": { tiers: { ...tiers, rest: undefined } },
    "an asset in two tiers": { tiers: { ...tiers, heavy: [0] } },
    "an asset in no tier": { tiers: { ...tiers, heavy: [] } },
    "an index without an asset": { tiers: { ...tiers, heavy: [7] } },
    "a pattern with dots": { shells: ["/../start"] },
  };
  for (const [name, changes] of Object.entries(cases)) assert.equal(normalize(changes), undefined, name);
  // Surplus sizes and unknown tiers are tolerated: only a list of sizes shorter than the assets is
  // an error, and the schema drops keys that it does not know.
  assert.ok(normalize({ sizes: Array(9).fill(4), tiers: { ...tiers, later: "anything" } }));
});

test("a manifest that lists more than any real build is refused", () => {
  // Moves all indexes into one tier, so that the tiers stay consistent and only the count can
  // cause a refusal.
  const listing = (count: number) => ({
    assets: Array.from({ length: count }, (_, index) => assetKey(index)),
    sizes: Array(count).fill(4),
    tiers: { ...tiers, shell: [...Array(count).keys()], daily: [], heavy: [] },
  });
  assert.ok(normalize({ ...listing(50_000), shells: Array(2000).fill("/start") }));
  assert.equal(normalize(listing(50_001)), undefined);
  assert.equal(normalize({ shells: Array(2001).fill("/start") }), undefined);
});

test("packs take consecutive runs of their tier, and one invalid pack drops them all", () => {
  const pack = { path: PACK, bytes: 9, count: 2 };
  // The same pack twice is no duplicate: each takes the next two indexes of the tier, here
  // positions 0 to 1 and then 2 to 3.
  assert.deepEqual(
    normalize({ packs: { shell: [pack, pack] } })?.packs.shell.map((one) => one.assets),
    [assets.slice(0, 2), assets.slice(2, 4)],
  );
  // The fault is spread last and so overrides the valid count of 1. The valid shell pack must
  // vanish together with the faulty daily one.
  for (const fault of [{ count: 2 }, { count: 0 }, { bytes: 0 }, { path: "/api/me" }]) {
    const manifest = normalize({ packs: { shell: [pack], daily: [{ ...pack, count: 1, ...fault }] } });
    assert.deepEqual(manifest?.packs, { shell: [], daily: [], rest: [] });
  }
});

test("an asset has a type only if the manifest lists its extension", () => {
  // The extension comes from the path in lower case, not from the query. The second key would find
  // an inherited member if the types were looked up in a plain object instead of a Map.
  const keys = ["/_next/static/a.JS?x=.css", "/_next/static/a.constructor"];
  const manifest = normalize({ assets: [...keys, ...assets.slice(2)] });
  assert.deepEqual(
    keys.map((key) => manifest?.typeByKey.get(key)),
    ["text/javascript", undefined],
  );
});

test("the first pattern with as many segments as the path matches", () => {
  // `/chats/new` gets the wildcard because that pattern is listed first, and `/Chats/1` gets
  // nothing because case counts.
  const paths = ["/", "/chats", "/chats/new", "/chats/1/2", "/Chats/1"];
  assert.deepEqual(
    paths.map((path) => matchShell(["/", "/chats/*", "/chats/new"], path)),
    ["/", undefined, "/chats/*", undefined, undefined],
  );
});

test("sign-in, API and file URLs are not shell documents", () => {
  const accepted = ["/", "/chats/1?tab=files", "/v1.2/notes"];
  // Escapes must not hide a path: `%61` is an "a", `%5C` a backslash and `%2F` a slash, and
  // `%E0%A4` is an incomplete UTF-8 sequence.
  const refused = [
    "/LOGIN",
    "//%61pi/me",
    "/a?code=1",
    "/a?_rsc",
    "/a/b.pdf",
    "/%E0%A4",
    "/a%5Cb",
    "/a%2F..",
  ];
  assert.deepEqual(
    [...accepted, ...refused].filter((path) => isShellDocumentUrl(new URL(ORIGIN + path))),
    accepted,
  );
});
