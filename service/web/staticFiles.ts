/*
 * Serves logos, portraits and the bundled scripts and stylesheets of the pages, none of which
 * depend on a session. Fixed paths and portraits are tried first, then the bundles, which esbuild
 * produces in memory once per process. A result of undefined tells the caller that the path is not
 * a static file.
 */
import { basename } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import type { WorkspaceProfile } from "../workspaces.ts";
import { drawPortrait } from "./portraits.ts";

type Logo = Pick<WorkspaceProfile, "color" | "emblem">;

/**
 * The bundles are looked up by file name alone, so no two entries may yield the same one:
 * "account/card.css" is served as "card.css", and "workspace.ts" as "workspace.js".
 */
const ENTRY_POINTS = [
  "workspace.ts",
  "workspace.css",
  "offlineShell.ts",
  "account/card.css",
  "account/accountForms.ts",
  "account/returnToApp.ts",
  "account/workspaceLogin.ts",
];

const PALVIX_LOGO: Logo = {
  color: "#3b4ae0",
  emblem: '<path fill-rule="evenodd" d="M20 14h15a13 13 0 0 1 0 26h-6v10h-9zm9 8v10h5a5 5 0 0 0 0-10z"/>',
};

/**
 * Holds the promise, not its result, so requests that arrive during the build share it.
 */
let bundles: Promise<ReadonlyMap<string, Uint8Array>> | undefined;

/** Bundles the pages' scripts and stylesheets on first request. */
function loadBundles() {
  // With write set to false nothing reaches the disk; the output directory only shapes the paths
  // of the results.
  bundles ??= build({
    entryPoints: ENTRY_POINTS,
    absWorkingDir: fileURLToPath(new URL("../pages", import.meta.url)),
    outdir: "assets",
    bundle: true,
    format: "esm",
    write: false,
  }).then(({ outputFiles }) => new Map(outputFiles.map((file) => [basename(file.path), file.contents])));
  return bundles;
}

/**
 * The emblem goes in as SVG markup and is white wherever it sets no fill of its own.
 */
const drawLogo = ({ color, emblem }: Logo) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" rx="15" fill="${color}"/><g fill="#fff">${emblem}</g></svg>`;

const createFile = (body: string | Uint8Array<ArrayBuffer>, type: string) =>
  new Response(body, { headers: { "content-type": type, "cache-control": "no-cache" } });

/** Answers a request for a file that needs no cookie. Resolves to undefined for any other path. */
export async function serveStaticFile(path: string, logo = PALVIX_LOGO): Promise<Response | undefined> {
  if (path === "/assets/logo.svg" || path === "/favicon.ico")
    return createFile(drawLogo(logo), "image/svg+xml");
  if (path === "/assets/palvix.svg") return createFile(drawLogo(PALVIX_LOGO), "image/svg+xml");
  // Portraits must come before the bundles, because they also lie under "/assets/" and would get a
  // 404 there.
  const portrait = drawPortrait(path);
  if (portrait) return createFile(portrait, "image/png");
  if (!path.startsWith("/assets/")) return undefined;
  const contents = (await loadBundles()).get(path.slice("/assets/".length));
  // An unknown asset is answered here instead of with undefined, so the caller does not go on to
  // treat it as a page.
  if (!contents) return new Response(null, { status: 404 });
  return createFile(new Uint8Array(contents), path.endsWith(".css") ? "text/css" : "text/javascript");
}
