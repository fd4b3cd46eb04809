import type { Session } from "electron";
import { discardBody } from "../../lang/discardBody.ts";
import type { ShellGroup } from "./shellGroups.ts";

/* The cache's own requests. None sends or stores a cookie, follows a redirect or reads an endless body. */

export const JSON_REQUEST_TIMEOUT_MS = 15_000;

/** Far above any real manifest. A small compressed answer could otherwise fill the main process's memory. */
const MAX_JSON_BYTES = 32 * 1024 * 1024;

export interface ShellOrigin {
  /** The cache's session, never a workspace's. */
  readonly session: Pick<Session, "fetch">;
  readonly origin: string;
}

export interface ShellWarmTarget extends ShellOrigin {
  readonly group: ShellGroup;
}

/** The time limit covers the body too. */
export function fetchAnonymously(
  { session, origin }: ShellOrigin,
  path: string,
  timeoutMs: number,
  options: Pick<RequestInit, "cache" | "headers"> & { readonly priority?: "low" } = {},
): Promise<Response> {
  return session.fetch(origin + path, {
    cache: "no-store",
    ...options,
    credentials: "omit",
    redirect: "error",
    signal: AbortSignal.timeout(timeoutMs),
  });
}

export function fetchPublic(target: ShellOrigin, path: string, timeoutMs: number): Promise<Response> {
  return fetchAnonymously(target, path, timeoutMs, { priority: "low" });
}

export async function fetchJson(target: ShellOrigin, path: string): Promise<unknown> {
  const response = await fetchPublic(target, path, JSON_REQUEST_TIMEOUT_MS);
  if (response.status === 200) return readJsonBody(response);
  discardBody(response);
  throw new Error(`HTTP ${response.status}`);
}

export async function readJsonBody(response: Response): Promise<unknown> {
  const bytes = await readAtMost(response, MAX_JSON_BYTES);
  if (!bytes) throw new Error("JSON answer is larger than the cap");
  return JSON.parse(new TextDecoder().decode(bytes));
}

/** Returns undefined as soon as the body exceeds `limit`. */
export async function readAtMost({ body }: Response, limit: number): Promise<Buffer | undefined> {
  if (!body) return Buffer.alloc(0);
  const reader = new ByteReader(body);
  try {
    const bytes = await reader.take(limit + 1);
    return bytes.length > limit ? undefined : bytes;
  } finally {
    reader.release();
  }
}

/** Reads a stream in pieces of a chosen length, however the network has cut it. */
export class ByteReader {
  readonly #reader: ReadableStreamDefaultReader<Uint8Array>;
  #unread: Uint8Array = new Uint8Array();

  constructor(stream: ReadableStream<Uint8Array>) {
    this.#reader = stream.getReader();
  }

  /** Returns fewer than `length` bytes only if the stream ends first. */
  async take(length: number): Promise<Buffer> {
    const parts: Uint8Array[] = [];
    for (let missing = length; missing > 0; ) {
      if (this.#unread.length === 0) {
        const { done, value } = await this.#reader.read();
        if (done) break;
        this.#unread = value;
      }
      const part = this.#unread.subarray(0, missing);
      this.#unread = this.#unread.subarray(part.length);
      missing -= part.length;
      parts.push(part);
    }
    return Buffer.concat(parts);
  }

  /** Cancels whatever is left of the stream. */
  release(): void {
    this.#reader.cancel().catch(() => {});
  }
}
