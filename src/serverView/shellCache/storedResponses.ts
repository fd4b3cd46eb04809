import { open, readFile } from "node:fs/promises";
import { Readable } from "node:stream";
import { shellAssetKey } from "./shellAssetKeys.ts";
import { isShellDocumentUrl, shellDocumentPathname } from "./shellDocumentUrls.ts";
import { resolveEligibleShellGroup } from "./shellGroups.ts";
import type { ShellStore, StoredAsset, StoredDocument } from "./shellStore.ts";

/** Returns undefined if the request has to go to the network. */
export async function serveFromStore(store: ShellStore, request: Request): Promise<Response | undefined> {
  const url = new URL(request.url);
  const group = resolveEligibleShellGroup(url);
  if (request.method !== "GET" || !group) return undefined;
  const asset = await store.lookupAsset(group, shellAssetKey(url));
  if (asset) return serveAsset(asset);
  const document = await lookUpRequestedDocument(store, request, url);
  return document && serveDocument(document);
}

/** `url` may differ from the request's own, to find out what a redirect would lead to. */
export async function lookUpRequestedDocument(
  store: ShellStore,
  request: Request,
  url: URL,
): Promise<StoredDocument | undefined> {
  const group = resolveEligibleShellGroup(url);
  if (!group || !isDocumentRequest(request) || !isShellDocumentUrl(url)) return undefined;
  return store.lookupDocument(group, shellDocumentPathname(url));
}

function isDocumentRequest({ method, headers }: Request): boolean {
  return method === "GET" && !headers.has("range") && (headers.get("accept") ?? "").includes("text/html");
}

async function serveAsset({ file, type, bytes }: StoredAsset): Promise<Response> {
  const headers = new Headers({
    "content-type": type,
    "content-length": String(bytes),
    "cache-control": "public, max-age=31536000, immutable",
    "x-content-type-options": "nosniff",
  });
  // Opened before answering, so that the network can still stand in for a file that cannot be read.
  const stream = (await open(file)).createReadStream();
  return new Response(Readable.toWeb(stream) as ReadableStream<Uint8Array>, { headers });
}

async function serveDocument({ file, type, bytes, headers: stored }: StoredDocument): Promise<Response> {
  const headers = new Headers(stored);
  headers.set("content-type", type);
  headers.set("content-length", String(bytes));
  headers.set("cache-control", "no-cache");
  return new Response(await readFile(file), { headers });
}
