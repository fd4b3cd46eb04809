import { isRecord } from "../../lang/values.shared.ts";
import type { TranscriptLine } from "../../state/live/transcriptionIndicator.ts";
import { getMeetingPath } from "./meetingLifecycle.ts";
import { requestWorkspaceJson, type WorkspaceApi } from "./workspaceRequests.ts";

const TRANSCRIPT_PAGE_SIZE = 16;
const TRANSCRIPT_LINES_LIMIT = 8;
const TRANSCRIPT_FETCH_TIMEOUT_MS = 5000;

export interface TranscriptPage {
  readonly lines: readonly TranscriptLine[];
  /** The number of rows on all pages, or null if the response did not contain it. */
  readonly total: number | null;
}

export interface TranscriptTail {
  readonly lines: readonly TranscriptLine[];
  readonly total: number;
}

/** Without a `page`, the status is an error. */
export async function fetchTranscriptPage(
  api: WorkspaceApi,
  meetingHash: string,
  page: number,
  accountUserHash: string | null,
): Promise<{ readonly status: number; readonly page?: TranscriptPage }> {
  const path = getMeetingPath(meetingHash, `/transcription?page=${page}&limit=${TRANSCRIPT_PAGE_SIZE}`);
  const { ok, status, payload } = await requestWorkspaceJson(api, path, {
    timeoutMs: TRANSCRIPT_FETCH_TIMEOUT_MS,
  });
  return ok ? { status, page: parseTranscriptPage(payload, accountUserHash) } : { status };
}

/** Without an `accountUserHash`, everything that is not marked as another speaker's is the user's own. */
export function parseTranscriptPage(payload: unknown, accountUserHash: string | null): TranscriptPage {
  const data = isRecord(payload) && isRecord(payload.data) ? payload.data : {};
  const rows: unknown[] = Array.isArray(data.transcriptions) ? data.transcriptions : [];
  return {
    lines: rows.flatMap((row) => parseRow(row, accountUserHash) ?? []),
    total: Number.isFinite(data.total) ? Number(data.total) : null,
  };
}

function parseRow(row: unknown, accountUserHash: string | null): TranscriptLine | undefined {
  if (!isRecord(row) || row.status === "deleted") return undefined;
  const { meeting_transcription_id: id, text } = row;
  if (typeof id !== "number" || typeof text !== "string" || !text.trim()) return undefined;
  return { id, text: text.trim(), isSelf: isOwnMicrophoneRow(row, accountUserHash) };
}

function isOwnMicrophoneRow(row: Record<string, unknown>, accountUserHash: string | null): boolean {
  if (isOtherSpeakerName(row.speaker_name)) return false;
  return !accountUserHash || (isRecord(row.user) && row.user.user_hash === accountUserHash);
}

/** Lines heard through the system audio carry this name in place of a speaker. */
function isOtherSpeakerName(name: unknown): boolean {
  return typeof name === "string" && (name === "OTHER_SPEAKER" || name.startsWith("OTHER_SPEAKER:"));
}

const getTranscriptLastPage = (total: number) => Math.max(1, Math.ceil(total / TRANSCRIPT_PAGE_SIZE));

/**
 * Reads the last lines of a transcript. `knownTotal` is the total of the previous read, or 0. Returns undefined
 * if the last page cannot be read.
 */
export async function readTranscriptTail(
  readPage: (page: number) => Promise<TranscriptPage | undefined>,
  knownTotal: number,
): Promise<TranscriptTail | undefined> {
  let number = getTranscriptLastPage(knownTotal);
  let page = await readPage(number);
  if (!page) return undefined;
  const lastPage = getTranscriptLastPage(page.total ?? page.lines.length);
  if (page.total !== null && number !== lastPage) {
    number = lastPage;
    page = await readPage(number);
    if (!page) return undefined;
  }
  const total = page.total ?? page.lines.length;
  const isEnough = page.lines.length >= TRANSCRIPT_LINES_LIMIT || number === 1;
  const earlier = isEnough ? undefined : await readPage(number - 1).catch(() => undefined);
  return { lines: [...(earlier?.lines ?? []), ...page.lines].slice(-TRANSCRIPT_LINES_LIMIT), total };
}
