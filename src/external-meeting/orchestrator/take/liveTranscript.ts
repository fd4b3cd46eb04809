/*
 * Gives the take's indicator its recent transcript lines. Each fetch passes the total known from
 * the last successful one to the tail reader, which asks for pages through a callback bound to the
 * meeting's credentials. Total, lines and last HTTP status are kept between fetches, so one
 * instance serves one take.
 */
import { session } from "electron";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { TranscriptLine } from "../../../state/live/transcriptionIndicator.ts";
import { fetchTranscriptPage, readTranscriptTail, type TranscriptPage } from "../../api/transcript.ts";
import type { MeetingCloseContext } from "../closing/meetingCloser.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

/** Reads the latest lines of a take's transcript from the service. */
export class LiveTranscript {
  readonly #take: Take;
  #transcriptTotal = 0;
  #lastTranscriptLines: readonly TranscriptLine[] = [];
  #lastTranscriptFetchStatus = 0;

  constructor(take: Take) {
    this.#take = take;
  }

  /** Keeps the lines of the last successful read if the service answers with an error. */
  async fetchRecentTranscript(): Promise<readonly TranscriptLine[]> {
    const context = this.#take.closeContext;
    if (!context || this.#take.ended.aborted) return [];
    const tail = await readTranscriptTail((page) => this.#readPage(context, page), this.#transcriptTotal);
    // Checked again after the wait, so that a take that ended meanwhile neither updates the kept
    // lines nor returns any.
    if (this.#take.ended.aborted) return [];
    if (tail) {
      this.#transcriptTotal = tail.total;
      this.#lastTranscriptLines = tail.lines;
    }
    return this.#lastTranscriptLines;
  }

  async #readPage(
    { accessToken, meetingHash, workspaceOrigin, workspaceIdentity }: MeetingCloseContext,
    number: number,
  ): Promise<TranscriptPage | undefined> {
    const { partition, accountUserHash } = workspaceIdentity;
    const api = { session: session.fromPartition(partition), accessToken, origin: workspaceOrigin };
    const { status, page } = await fetchTranscriptPage(api, meetingHash, number, accountUserHash);
    if (this.#take.ended.aborted) return undefined;
    // Warns only when the status changes, since reads repeat. With answers 500, 500, 200, 500, the
    // first and the last are logged, because the success in between is recorded too.
    if (!page && status !== this.#lastTranscriptFetchStatus)
      logger.warn(`Live transcript read failed (HTTP ${status})`);
    this.#lastTranscriptFetchStatus = status;
    return page;
  }
}
