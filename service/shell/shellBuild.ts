/*
 * Assembles one build of the offline shell in memory: three static assets, a compressed pack of
 * two of them, a manifest that describes both, and an HTML document that links the assets. The
 * same key strings name an asset in the file map, the manifest and the markup, so a client that
 * follows any of them asks for a path that the map holds. Nothing is kept between calls.
 */
import { createHash } from "node:crypto";
import { brotliCompressSync } from "node:zlib";
import { type Html, html } from "../web/html.ts";
import { serveStaticFile } from "../web/staticFiles.ts";

/** The patterns that a client may answer with the shell document. */
export const SHELL_PATTERNS = ["/start", "/", "/*", "/*/*"];

const CONTENT_TYPES = { js: "text/javascript", css: "text/css", svg: "image/svg+xml" };

interface ShellFile {
  readonly body: Uint8Array<ArrayBuffer>;
  readonly headers: Readonly<Record<string, string>>;
}

interface Pack {
  readonly path: string;
  /**
   * Length of the compressed body, not of the assets inside it.
   */
  readonly bytes: number;
  /** How many assets of its tier the pack holds. */
  readonly count: number;
}

export interface ShellManifest {
  readonly buildId: string;
  readonly assets: readonly string[];
  /**
   * Uncompressed byte lengths, at the same index as the path in `assets`.
   */
  readonly sizes: readonly number[];
  /** Indices into `assets`. */
  readonly tiers: Readonly<Record<string, readonly number[]>>;
  readonly packs: { readonly shell: readonly Pack[] };
  readonly contentTypes: Readonly<Record<string, string>>;
  readonly shells: readonly string[];
}

export interface ShellBuild {
  readonly buildId: string;
  readonly manifest: ShellManifest;
  /** Assets and packs, by path and query. */
  readonly files: ReadonlyMap<string, ShellFile>;
  /** Holds nothing of an account or a workspace, because a client shows it for all of them. */
  readonly document: Html;
}

const hash = (data: Uint8Array) => createHash("sha256").update(data).digest("hex");

async function loadAsset(name: string, type: string): Promise<ShellFile> {
  const response = await serveStaticFile(`/assets/${name}`);
  // If there is no such asset, this throws, so the whole build is rejected instead of coming out
  // incomplete.
  return { body: new Uint8Array(await response!.arrayBuffer()), headers: { "content-type": type } };
}

/** Builds a shell whose script and stylesheet come in one pack, and whose logo comes alone. */
export async function createShellBuild(buildId: string): Promise<ShellBuild> {
  const script = await loadAsset("offlineShell.js", CONTENT_TYPES.js);
  const styles = await loadAsset("card.css", CONTENT_TYPES.css);
  const logo = await loadAsset("palvix.svg", CONTENT_TYPES.svg);
  const scriptKey = `/_next/static/${buildId}/shell.js`;
  const stylesKey = `/_next/static/${buildId}/shell.css`;
  // The hash makes the key change with the logo's bytes. It is part of the key, so a lookup needs
  // the query as well as the path.
  const logoKey = `/assets/palvix.svg?__zorbel_asset=${hash(logo.body)}`;
  // The insertion order is relied on below: `tiers` refers to the script as 0, the stylesheet as 1
  // and the logo as 2.
  const assets = new Map([
    [scriptKey, script],
    [stylesKey, styles],
    [logoKey, logo],
  ]);

  // The bodies follow each other in the order of the shell tier, without a separator, so `sizes`
  // tells where to cut. With sizes 300 and 100, the stylesheet is bytes 300 to 399 of the
  // decompressed pack.
  const pack: ShellFile = {
    body: brotliCompressSync(Buffer.concat([script.body, styles.body])),
    headers: { "content-type": "application/octet-stream", "content-encoding": "br" },
  };
  const packPath = `/_next/static/precache/${hash(pack.body).slice(0, 32)}.br`;

  return {
    buildId,
    files: new Map([...assets, [packPath, pack]]),
    manifest: {
      buildId,
      assets: [...assets.keys()],
      sizes: [...assets.values()].map(({ body }) => body.length),
      tiers: { shell: [0, 1], daily: [2], rest: [], heavy: [], ondemand: [] },
      packs: { shell: [{ path: packPath, bytes: pack.body.length, count: 2 }] },
      contentTypes: CONTENT_TYPES,
      shells: SHELL_PATTERNS,
    },
    document: html`<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta name="color-scheme" content="light dark">
    <meta name="zorbel-build-id" content="${buildId}">
    <title>Palvix</title>
    <link rel="stylesheet" href="${stylesKey}">
    <script type="module" src="${scriptKey}"></script>
  </head>
  <body>
    <main>
      <img src="${logoKey}" alt="">
      <h1>Connecting to Palvix</h1>
      <p>Your workspace will open as soon as the service can be reached.</p>
    </main>
  </body>
</html>`,
  };
}
