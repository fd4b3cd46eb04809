import fs from "node:fs";
import path from "node:path";
import { app, protocol, type Session } from "electron";
import { tryParseUrl } from "../lang/urls.shared.ts";

export const LOCAL_APP_SCHEME = "zorbel-app";
const LOCAL_APP_HOST = "app";
const LOCAL_APP_ORIGIN = `${LOCAL_APP_SCHEME}://${LOCAL_APP_HOST}`;

/**
 * Must be called before `ready`. Each call to `registerSchemesAsPrivileged` replaces the schemes of earlier
 * calls.
 */
export function registerLocalAppScheme(): void {
  protocol.registerSchemesAsPrivileged([
    { scheme: LOCAL_APP_SCHEME, privileges: { standard: true, secure: true, codeCache: true } },
  ]);
}

export function applyLocalAppSchemeTrust(): void {
  app.commandLine.appendSwitch("unsafely-treat-insecure-origin-as-secure", LOCAL_APP_ORIGIN);
}

function isPlainSegment(segment: string): boolean {
  return segment !== "." && segment !== ".." && !/[/\\\0]/.test(segment);
}

export function getLocalAppUrl(assetPath: string): string {
  const segments = assetPath.split(/[/\\]/).filter(Boolean);
  if (segments.length === 0 || !segments.every(isPlainSegment)) {
    throw new Error("Invalid local app asset path");
  }
  return `${LOCAL_APP_ORIGIN}/${segments.map(encodeURIComponent).join("/")}`;
}

interface AssetRoot {
  readonly path: string;
  readonly realPath: string;
}

let assetRoot: AssetRoot | undefined;

function getAssetRoot(): AssetRoot {
  if (!assetRoot) {
    const root = path.resolve(app.getAppPath(), "app");
    assetRoot = { path: root, realPath: fs.realpathSync(root) };
  }
  return assetRoot;
}

function isWithin(root: string, file: string): boolean {
  return file.startsWith(root + path.sep);
}

const realPaths = new Map<string, string>();

function getRealFilePath(file: string): string {
  let realPath = realPaths.get(file);
  if (realPath === undefined) {
    realPath = fs.realpathSync(file);
    if (!fs.statSync(realPath).isFile()) throw new Error("Not a file");
    realPaths.set(file, realPath);
  }
  return realPath;
}

/** Returns the real path of the page file for a request URL, or undefined if there is no such file. */
function resolveLocalAssetPath(requestUrl: string): string | undefined {
  const url = tryParseUrl(requestUrl);
  if (url?.protocol !== `${LOCAL_APP_SCHEME}:` || url.host !== LOCAL_APP_HOST) return undefined;
  if (url.username || url.password) return undefined;
  try {
    const segments = url.pathname.split("/").filter(Boolean).map(decodeURIComponent);
    if (segments.length === 0 || !segments.every(isPlainSegment)) return undefined;
    const root = getAssetRoot();
    const file = path.resolve(root.path, ...segments);
    if (!isWithin(root.path, file)) return undefined;
    const realPath = getRealFilePath(file);
    // A symlink may point to another page file, but not outside the asset folder.
    return isWithin(root.realPath, realPath) ? realPath : undefined;
  } catch {
    return undefined;
  }
}

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".css": "text/css",
  ".html": "text/html",
  ".js": "text/javascript",
  ".map": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
};

async function serveLocalAsset(request: Request): Promise<Response> {
  if (request.method !== "GET") return new Response(null, { status: 405 });
  const file = resolveLocalAssetPath(request.url);
  if (file === undefined) return new Response(null, { status: 404 });
  try {
    // `net.fetch` would open the application's archive again, which a package update may have replaced meanwhile.
    const content = await fs.promises.readFile(file);
    const type = CONTENT_TYPES[path.extname(file)] ?? "application/octet-stream";
    return new Response(content, { headers: { "Content-Type": type } });
  } catch {
    return new Response(null, { status: 404 });
  }
}

const servedSessions = new WeakSet<Session>();

export function installLocalAppProtocol(session: Session): void {
  if (servedSessions.has(session)) return;
  servedSessions.add(session);
  session.protocol.handle(LOCAL_APP_SCHEME, serveLocalAsset);
}
