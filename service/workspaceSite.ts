/*
 * Serves one workspace's web application from the sample content, without any session. The
 * returned handler looks only at the path: the logo is drawn on demand, other assets come from a
 * bundle that all workspaces share, and every remaining path gets the same HTML document. That
 * document embeds the page's data as JSON, which the bundled script can read from it.
 */
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { type WorkspacePage, workspaceContents } from "./sampleContent.ts";
import type { Site } from "./sites.ts";
import { WORKSPACES, type Workspace, workspaceUrl } from "./workspaces.ts";

/**
 * The known first path segments. They affect only the status of the response, not the document.
 */
const MODULES = ["", "dashboard", "inbox", "chats", "meetings", "documents", "settings", "playground"];

/**
 * One promise for the whole process: the first asset request starts the build, and later or
 * simultaneous ones await the same result.
 */
let assets: Promise<ReadonlyMap<string, Uint8Array>> | undefined;

/** Bundles the page's script and stylesheet on first request. */
function loadAssets() {
  // The output stays in memory. Each file is keyed by what follows the last slash or backslash of
  // its path, so ".../assets/workspace.js" is found as "workspace.js" on Windows too.
  assets ??= build({
    entryPoints: ["workspace.ts", "workspace.css"],
    absWorkingDir: fileURLToPath(new URL("pages", import.meta.url)),
    outdir: "assets",
    bundle: true,
    format: "esm",
    write: false,
  }).then(
    ({ outputFiles }) =>
      new Map(outputFiles.map((file) => [file.path.replace(/^.*[\\/]/, ""), file.contents])),
  );
  return assets;
}

/**
 * Colour and emblem are inserted unescaped, so they must be valid SVG as they stand.
 */
const drawLogo = ({ color, emblem }: Workspace) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" rx="15" fill="${color}"/><g fill="#fff">${emblem}</g></svg>`;

function renderDocument(workspace: Workspace): string {
  // The sample content must have an entry for the label of each workspace served here. The other
  // workspaces are told apart by object identity, so the argument has to be an element of
  // WORKSPACES.
  const page: WorkspacePage = {
    label: workspace.label,
    name: workspace.name,
    contents: workspaceContents[workspace.label]!,
    otherWorkspaces: WORKSPACES.filter((other) => other !== workspace).map((other) => ({
      name: other.name,
      url: workspaceUrl(other),
    })),
  };
  // The document is a plain string, so escaping happens by hand. The ampersand of "Ember & Oak" is
  // encoded for the title, and each "<" in the JSON becomes a Unicode escape, so that no text in
  // the data can close the script element.
  return `<!doctype html>
<html lang="en" style="--brand: ${workspace.color}">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta name="color-scheme" content="light dark">
    <title>${workspace.name.replace("&", "&amp;")}</title>
    <link rel="icon" href="/assets/logo.svg">
    <link rel="stylesheet" href="/assets/workspace.css">
    <script type="application/json" id="page">${JSON.stringify(page).replaceAll("<", "\\u003c")}</script>
    <script type="module" src="/assets/workspace.js"></script>
  </head>
  <body></body>
</html>
`;
}

/**
 * With "no-cache" a browser may keep a copy but must check with the service before using it again.
 */
const createResponse = (body: string | Uint8Array<ArrayBuffer>, type: string, status = 200) =>
  new Response(body, { status, headers: { "content-type": type, "cache-control": "no-cache" } });

/** Returns the handler that serves one workspace's web application. */
export function createWorkspaceSite(workspace: Workspace): Site {
  return async ({ url }) => {
    const { pathname } = new URL(url);
    // The logo must be handled before the general asset pattern, which would look for it among the
    // bundles and answer 404.
    if (pathname === "/assets/logo.svg") return createResponse(drawLogo(workspace), "image/svg+xml");
    // Matches a single segment below "/assets/"; a deeper path falls through to the document.
    const asset = /^\/assets\/([^/]+)$/.exec(pathname)?.[1];
    if (asset !== undefined) {
      const contents = (await loadAssets()).get(asset);
      if (!contents) return new Response(null, { status: 404 });
      return createResponse(
        new Uint8Array(contents),
        asset.endsWith(".css") ? "text/css" : "text/javascript",
      );
    }
    // "/chats/12" is known by its segment "chats". For an unknown one the document is still sent,
    // with status 404.
    const isKnown = MODULES.includes(pathname.split("/")[1] ?? "");
    return createResponse(renderDocument(workspace), "text/html; charset=utf-8", isKnown ? 200 : 404);
  };
}
