/*
 * Answers requests for a site separate from the workspace: a frame page, the style sheet and
 * script it loads, and a plain page for every other path. The two assets are bundled from the
 * workspace's own sources.
 */
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { createPlainPage } from "./plainPage.ts";

const FRAME = `<!doctype html>
<html lang="en" style="--brand: #5f6b7a">
  <meta charset="utf-8">
  <title>Another site</title>
  <link rel="stylesheet" href="/assets/workspace.css">
  <script type="module" src="/assets/foreignFrame.js"></script>
  <body class="foreign"></body>
</html>
`;

const ASSETS: Readonly<Record<string, { source: string; type: string }>> = {
  "/assets/workspace.css": { source: "workspace.css", type: "text/css" },
  "/assets/foreignFrame.js": { source: "playground/foreignFrame.ts", type: "text/javascript" },
};

/**
 * Builds on each request, so a changed source shows on the next load. With write set to false the
 * result stays in memory, and the single entry point gives the one output that is read here.
 */
async function bundle(source: string): Promise<string> {
  // Resolved from this module's location, so the working directory does not matter.
  const entry = fileURLToPath(new URL(`../pages/${source}`, import.meta.url));
  const { outputFiles } = await build({ entryPoints: [entry], bundle: true, format: "esm", write: false });
  return outputFiles[0]!.text;
}

/** A site that does not belong to Palvix: the target of outside links, and a frame to embed. */
export async function serveForeignSite({ pathname }: URL): Promise<Response> {
  const asset = ASSETS[pathname];
  if (asset) return new Response(await bundle(asset.source), { headers: { "content-type": asset.type } });
  if (pathname === "/frame") return new Response(FRAME, { headers: { "content-type": "text/html" } });
  return createPlainPage("Somewhere else", "This page does not belong to Palvix.");
}
