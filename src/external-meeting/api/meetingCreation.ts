import * as z from "zod/mini";
import { createRandomId } from "../../lang/randomId.shared.ts";
import { sleep } from "../../lang/time.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { requestWorkspaceJson, type WorkspaceApi } from "./workspaceRequests.ts";

const logger = createLogger("external-meeting");

const EXTERNAL_TRANSCRIPTION_PATH = "/api/v1/meeting/external-transcription";
const CREATE_TIMEOUT_MS = 20_000;
const CREATE_RECONCILIATION_TIMEOUT_MS = 40_000;
const MEETING_LOOKUP_TIMEOUT_MS = 5000;
const FIRST_LOOKUP_DELAY_MS = 1000;
const MAX_LOOKUP_DELAY_MS = 5000;

/** The service has decided, so the meeting does not exist and will not appear later. */
const FINAL_CREATE_STATUSES: readonly number[] = [400, 401, 403, 404, 409, 413, 422, 429];
/** 404 means that the meeting does not exist yet, and 429 that the lookup came too early. */
const FINAL_LOOKUP_STATUSES = FINAL_CREATE_STATUSES.filter((status) => status !== 404 && status !== 429);

const externalTranscriptionMeetingResultSchema = z.strictObject({
  meeting_hash: z.string().check(z.minLength(1), z.maxLength(31)),
  meeting_id: z.int().check(z.positive()),
});

/** A meeting as the service names it. */
export type ExternalMeetingRef = z.output<typeof externalTranscriptionMeetingResultSchema>;

export class MeetingCreateRejectedError extends Error {}

function parseExternalMeetingRef(payload: unknown): ExternalMeetingRef | undefined {
  const data = isRecord(payload) ? payload.data : undefined;
  return externalTranscriptionMeetingResultSchema.safeParse(data).data;
}

/**
 * Creates a meeting for a transcription. If the response is lost, the meeting that it may have created is
 * looked up, so that none is left behind and no second one is made.
 */
export async function createExternalMeeting(api: WorkspaceApi, name: string): Promise<ExternalMeetingRef> {
  const clientRequestId = createRandomId();
  const deadline = performance.now() + CREATE_RECONCILIATION_TIMEOUT_MS;
  try {
    return await requestMeeting(api, name, clientRequestId);
  } catch (error) {
    if (error instanceof MeetingCreateRejectedError) throw error;
    logger.error("External meeting create transport failed; reconciling request", errorLogFields(error));
    const meeting = await reconcileExternalMeeting(api, clientRequestId, deadline);
    if (!meeting) throw error;
    logger.info("Recovered the meeting a lost create response had already made");
    return meeting;
  }
}

async function requestMeeting(
  api: WorkspaceApi,
  name: string,
  clientRequestId: string,
): Promise<ExternalMeetingRef> {
  const { ok, status, payload } = await requestWorkspaceJson(api, EXTERNAL_TRANSCRIPTION_PATH, {
    method: "POST",
    body: { data: { name, client_request_id: clientRequestId } },
    timeoutMs: CREATE_TIMEOUT_MS,
  });
  if (FINAL_CREATE_STATUSES.includes(status)) {
    throw new MeetingCreateRejectedError(
      `The server rejected transcription meeting creation (HTTP ${status}).`,
    );
  }
  if (!ok) throw new Error(`Meeting creation failed (HTTP ${status})`);
  const meeting = parseExternalMeetingRef(payload);
  if (!meeting) throw new Error("meeting create returned an invalid meeting payload");
  return meeting;
}

/**
 * Looks the meeting up until it is found, the service refuses, or `performance.now()` reaches the deadline.
 * Never rejects.
 */
async function reconcileExternalMeeting(
  api: WorkspaceApi,
  clientRequestId: string,
  deadline: number,
): Promise<ExternalMeetingRef | undefined> {
  const path = `${EXTERNAL_TRANSCRIPTION_PATH}/request/${encodeURIComponent(clientRequestId)}`;
  const getTimeLeft = () => deadline - performance.now();
  for (
    let delay = FIRST_LOOKUP_DELAY_MS;
    getTimeLeft() > 0;
    delay = Math.min(2 * delay, MAX_LOOKUP_DELAY_MS)
  ) {
    const timeoutMs = Math.min(MEETING_LOOKUP_TIMEOUT_MS, getTimeLeft());
    const result = await requestWorkspaceJson(api, path, { timeoutMs }).catch(() => undefined);
    const meeting = parseExternalMeetingRef(result?.payload);
    if (meeting) return meeting;
    if (result && FINAL_LOOKUP_STATUSES.includes(result.status)) return undefined;
    await sleep(Math.max(0, Math.min(delay, getTimeLeft())));
  }
  return undefined;
}
