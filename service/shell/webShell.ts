import { createDocument } from "../web/html.ts";
import { createShellBuild, SHELL_PATTERNS, type ShellBuild, type ShellManifest } from "./shellBuild.ts";

const DOCUMENT_PATHS = SHELL_PATTERNS.map((pattern) => pattern.replaceAll("*", "__static"));

/**
 * What every workspace origin publishes for clients to cache. There is no build until `publish` is called,
 * so that a test of anything else sees neither downloads nor a cached shell in place of an error.
 */
export interface WebShell {
  /** Makes a new build the live one. `tamper` can make its manifest a hostile one. */
  publish(buildId: string, tamper?: (manifest: ShellManifest) => ShellManifest): Promise<void>;
  /** Needs no cookie. Returns undefined for a request that is not for the shell. */
  serve(request: Request): Response | undefined;
}

/** A browser that opens "/" gets the application or the sign-in page. Only a cache accepts HTML alone. */
function asksForDocument(path: string, { headers }: Request): boolean {
  return DOCUMENT_PATHS.includes(path) && (path !== "/" || headers.get("accept") === "text/html");
}

const createJson = (value: object | undefined) =>
  Response.json(value ?? {}, { status: value ? 200 : 404, headers: { "cache-control": "no-store" } });

export function createWebShell(): WebShell {
  let live: ShellBuild | undefined;
  return {
    async publish(buildId, tamper = (manifest) => manifest) {
      const build = await createShellBuild(buildId);
      live = { ...build, manifest: tamper(build.manifest) };
    },
    serve(request) {
      const { pathname, search, searchParams } = new URL(request.url);
      if (request.method !== "GET") return undefined;
      if (pathname === "/version.json") return createJson(live && { buildId: live.buildId });
      if (pathname === "/app-shell-precache.json") {
        return createJson(searchParams.get("build") === live?.buildId ? live.manifest : undefined);
      }
      if (!live) return undefined;
      if (asksForDocument(pathname, request)) return createDocument(live.document, { caching: "no-cache" });
      const file = live.files.get(pathname + search);
      return file && new Response(file.body, { headers: { ...file.headers, "cache-control": "no-cache" } });
    },
  };
}
