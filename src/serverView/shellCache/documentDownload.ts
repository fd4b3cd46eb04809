import { discardBody } from "../../lang/discardBody.ts";
import type { Warm } from "./buildDownload.ts";
import { isShellDocumentUrl, SHELL_PINNED_DOCUMENTS, shellFetchPath } from "./shellDocumentUrls.ts";
import { fetchAnonymously, JSON_REQUEST_TIMEOUT_MS, readAtMost, type ShellOrigin } from "./shellRequests.ts";
import type { ShellDocument } from "./shellStore.ts";

const MAX_DOCUMENT_BYTES = 4 * 1024 * 1024;
/** Documents have no listed size, so this must fit into the free space that a download of assets leaves. */
const MAX_TOTAL_DOCUMENT_BYTES = 64 * 1024 * 1024;
const BUILD_ID_SEARCH_LENGTH = 65_536;

/** These describe one transfer or one visitor. Others, such as the content security policy, must be kept. */
const DOCUMENT_HEADERS_NOT_STORED: ReadonlySet<string> = new Set([
  "content-encoding",
  "content-length",
  "transfer-encoding",
  "connection",
  "keep-alive",
  "set-cookie",
  "date",
  "age",
  "etag",
  "last-modified",
  "expires",
  "cache-control",
  "vary",
  "alt-svc",
  "cf-ray",
  "cf-cache-status",
  "server",
  "nel",
  "report-to",
]);

/** Stores the group's documents of a complete build. Throws if a pinned one cannot be stored. */
export async function storeShells({ store, pacing, target, buildId }: Warm): Promise<void> {
  const manifest = await store.loadManifestOrRemoveBuild(buildId);
  if (!manifest) throw new Error("the build has no valid manifest");
  const missingPinned = new Set(SHELL_PINNED_DOCUMENTS);
  let remainingBytes = MAX_TOTAL_DOCUMENT_BYTES;
  const isPinned = (pattern: string) => SHELL_PINNED_DOCUMENTS.includes(pattern);
  const pinnedFirst = manifest.shells.toSorted((a, b) => Number(isPinned(b)) - Number(isPinned(a)));
  for (const pattern of pinnedFirst) {
    if (remainingBytes === 0) break;
    const path = shellFetchPath(pattern);
    if (!isShellDocumentUrl(new URL(path, target.origin))) continue;
    await pacing.waitUntilQuiet();
    await pacing.paceRequest();
    const maxBytes = Math.min(remainingBytes, MAX_DOCUMENT_BYTES);
    const document = await fetchDocument(target, path, maxBytes).catch(() => undefined);
    const documentBuildId = document && readShellDocumentBuildId(document.bytes);
    if (!document || documentBuildId === undefined) continue;
    // A deployment happened during the warm: this document needs assets that the stored build lacks.
    if (documentBuildId !== buildId) throw new Error("the origin serves another build");
    await store.addDocument(target.group, buildId, pattern, document);
    remainingBytes -= document.bytes.length;
    missingPinned.delete(pattern);
  }
  if (missingPinned.size > 0) throw new Error(`pinned documents missing: ${[...missingPinned].join(" ")}`);
  await store.commitDocuments(target.group, buildId);
}

async function fetchDocument(
  target: ShellOrigin,
  path: string,
  maxBytes: number,
): Promise<ShellDocument | undefined> {
  const response = await fetchAnonymously(target, path, JSON_REQUEST_TIMEOUT_MS, {
    cache: "no-cache",
    headers: { accept: "text/html" },
  });
  if (!isStorableShellDocument(response)) {
    discardBody(response);
    return undefined;
  }
  const bytes = await readAtMost(response, maxBytes);
  const type = response.headers.get("content-type") ?? "text/html";
  return bytes && { bytes, type, headers: selectShellDocumentHeaders(response.headers) };
}

/** A stored document is served to every account and workspace of its group, so it must be public. */
function isStorableShellDocument({ status, redirected, headers }: Response): boolean {
  if (status !== 200 || redirected || !/^text\/html/i.test(headers.get("content-type") ?? "")) return false;
  if (/\b(?:no-store|private)\b/i.test(headers.get("cache-control") ?? "")) return false;
  return !/\bcookie\b|(?:^|[\s,])\*(?:$|[\s,])/i.test(headers.get("vary") ?? "");
}

function readShellDocumentBuildId(bytes: Uint8Array): string | undefined {
  const head = new TextDecoder().decode(bytes).slice(0, BUILD_ID_SEARCH_LENGTH);
  // The optional ">" keeps the search linear in a document full of unclosed tags.
  const tags = head.match(/<meta[^>]*>?/gi) ?? [];
  const tag = tags.find((text) => text.endsWith(">") && /\sname\s*=\s*(["'])zorbel-build-id\1/i.test(text));
  return tag && /\scontent\s*=\s*(["'])(.*?)\1/i.exec(tag)?.[2];
}

function selectShellDocumentHeaders(headers: Headers): ShellDocument["headers"] {
  return [...headers].filter(([name]) => name !== "content-type" && !DOCUMENT_HEADERS_NOT_STORED.has(name));
}
