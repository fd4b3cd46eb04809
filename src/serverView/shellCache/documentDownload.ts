import { discardBody } from "../../lang/discardBody.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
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

const isPinned = (pattern: string) => SHELL_PINNED_DOCUMENTS.includes(pattern);

/** Stores the documents of a complete build that the group lacks. Throws if a pinned one cannot be stored. */
export async function storeShells(warm: Warm): Promise<void> {
  const { store, target, buildId } = warm;
  const manifest = await store.loadManifestOrRemoveBuild(buildId);
  if (!manifest) throw new Error("the build has no valid manifest");
  const missing = new Set<string>();
  let remainingBytes = MAX_TOTAL_DOCUMENT_BYTES;
  for (const pattern of manifest.shells) {
    const stored = await store.findDocument(target.group, buildId, pattern);
    if (stored) remainingBytes -= stored.bytes;
    else missing.add(pattern);
  }

  let hasNewDocuments = false;
  for (const pattern of [...missing].toSorted((a, b) => Number(isPinned(b)) - Number(isPinned(a)))) {
    const document = await requestDocument(warm, pattern, Math.min(remainingBytes, MAX_DOCUMENT_BYTES));
    if (!document) continue;
    await store.addDocument(target.group, buildId, pattern, document);
    hasNewDocuments = true;
    remainingBytes -= document.bytes.length;
    missing.delete(pattern);
  }
  const missingPinned = SHELL_PINNED_DOCUMENTS.filter(
    (pattern) => missing.has(pattern) || !manifest.shells.includes(pattern),
  );
  if (missingPinned.length > 0) throw new Error(`pinned documents missing: ${missingPinned.join(" ")}`);
  if (hasNewDocuments) await store.commitDocuments(target.group, buildId);
}

/**
 * Returns undefined if the document cannot be stored. A later warm asks for it again only after a failure that may
 * be temporary, such as a lost connection.
 */
async function requestDocument(
  { pacing, target, buildId, unavailableDocuments }: Warm,
  pattern: string,
  maxBytes: number,
): Promise<ShellDocument | undefined> {
  const path = shellFetchPath(pattern);
  const key = `${target.group}/${buildId}${pattern}`;
  if (maxBytes <= 0 || unavailableDocuments.has(key)) return undefined;
  if (!isShellDocumentUrl(new URL(path, target.origin))) return undefined;
  await pacing.waitUntilQuiet();
  await pacing.paceRequest();
  const document = await fetchDocument(target, path, maxBytes).catch((error: unknown) =>
    isRedirectError(error) ? undefined : "failed",
  );
  if (document === "failed") return undefined;
  const documentBuildId = document && readShellDocumentBuildId(document.bytes);
  if (documentBuildId === undefined) {
    // A build is of no use without its pinned documents, so those are always worth another request.
    if (!isPinned(pattern)) unavailableDocuments.add(key);
    return undefined;
  }
  // A deployment happened during the warm: this document needs assets that the stored build lacks.
  if (documentBuildId !== buildId) throw new Error("the origin serves another build");
  return document;
}

/** Returns undefined if the document cannot be stored, and throws after a failure that may be temporary. */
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
    if ([408, 429].includes(response.status) || response.status >= 500)
      throw new Error(`HTTP ${response.status}`);
    return undefined;
  }
  const bytes = await readAtMost(response, maxBytes);
  const type = response.headers.get("content-type") ?? "text/html";
  return bytes && { bytes, type, headers: selectShellDocumentHeaders(response.headers) };
}

/** `session.fetch` rejects for a redirect too, and only the message distinguishes it from a lost connection. */
function isRedirectError(error: unknown): boolean {
  return getErrorMessage(error).includes("redirect");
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
