import { tryParseUrl } from "../../lang/urls.shared.ts";

/* Only assets whose URL changes with their content may be cached, since they are served without a check. */

const PLACEHOLDER_ORIGIN = "https://shell.invalid";
const REVISION_PARAMETER = "__zorbel_asset";
const REVISION = /^[0-9a-f]{64}$/;

const PUBLIC_FOLDERS = [
  "/assets/",
  "/mediapipe/",
  "/models/",
  "/noise-suppressor/",
  "/sounds/",
  "/vendor/",
  "/embed/",
];
const PUBLIC_FILES = ["/favicon.ico", "/pcm-processor.worklet.js"];
const EXCLUDED_FOLDER = "/assets/store-evidence/";
const EXCLUDED_ENDINGS = [".br", ".gz", ".map", ".html"];

export function shellAssetKey({ pathname, search }: URL): string {
  return pathname + search;
}

export function assetExtension(key: string): string {
  const [path = ""] = key.split("?");
  return /\.([a-z0-9]+)$/i.exec(path)?.[1]?.toLowerCase() ?? "";
}

function isImmutableAssetPath({ pathname, searchParams }: URL): boolean {
  if (pathname.startsWith("/_next/static/") || pathname.startsWith("/assets/start/")) return true;
  if (!pathname.startsWith("/assets/contracts/") || !pathname.endsWith(".js")) return false;
  return pathname.includes("/chunks/") || Boolean(searchParams.get("build"));
}

function isPublicAssetPath(path: string): boolean {
  if (path.startsWith(EXCLUDED_FOLDER) || EXCLUDED_ENDINGS.some((end) => path.endsWith(end))) return false;
  return PUBLIC_FILES.includes(path) || PUBLIC_FOLDERS.some((folder) => path.startsWith(folder));
}

function hasPublicAssetRevision({ searchParams }: URL): boolean {
  return searchParams.size === 1 && REVISION.test(searchParams.get(REVISION_PARAMETER) ?? "");
}

/** Returns the key if it is the canonical, same-origin URL of a cacheable asset. */
export function parseManifestAsset(asset: string): string | undefined {
  const url = asset.startsWith("/") ? tryParseUrl(asset, PLACEHOLDER_ORIGIN) : undefined;
  // The round trip also rules out fragments, dot segments and unencoded characters.
  if (url?.origin !== PLACEHOLDER_ORIGIN || shellAssetKey(url) !== asset) return undefined;
  const isRevisioned = isPublicAssetPath(url.pathname) && hasPublicAssetRevision(url);
  return isImmutableAssetPath(url) || isRevisioned ? asset : undefined;
}
