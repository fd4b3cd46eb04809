/*
 * Defines the argument and reply schemas for starting, declaring, stopping and observing a
 * transcription. Each entry pairs a list of argument schemas with an optional reply schema, and
 * the start and declare channels share one target shape.
 */
import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import {
  acceptedResult,
  id,
  noArgs,
  once,
  strictRecord,
  text,
  textLike,
  trimmedText,
} from "../schemas.shared.ts";

const MEETING_TRANSCRIPTION_START_RESULTS = [
  "started",
  "already-transcribing",
  "busy",
  "unavailable",
] as const;

/**
 * The hash must have 1 to 31 characters from the listed set, so one of 32 characters fails. An
 * untitled meeting sends null.
 */
const meetingTranscriptionTarget = once(() =>
  strictRecord({
    meetingHash: textLike(/^[A-Za-z0-9_-]{1,31}$/),
    title: z.nullable(trimmedText(0, 512)),
  }),
);

/**
 * Nullable is not optional: a state without a pause still carries `pausedAt: null`.
 */
const transcriptionState = () =>
  strictRecord({
    status: z.enum(["starting", "streaming", "reconnecting", "quiet", "finishing"]),
    meetingHash: z.nullable(id()),
    startedAt: z.nullable(z.number()),
    pausedAt: z.nullable(z.number()),
    label: text(0, 512),
    micLabel: z.nullable(text(0, 512)),
  });

/** Channels for transcribing a meeting held in another application. */
export const externalMeetingContracts = () => ({
  "external-meeting/start": contract([meetingTranscriptionTarget], () =>
    strictRecord({ result: z.enum(MEETING_TRANSCRIPTION_START_RESULTS) }),
  ),
  "external-meeting/declare-meeting": contract(
    [() => z.nullable(meetingTranscriptionTarget())],
    acceptedResult,
  ),
  "external-meeting/stop": contract(noArgs, acceptedResult),
  /** From the page that captures a meeting's audio, to be able to capture the system's. */
  "external-meeting/activate-capture-page": contract(noArgs),
  "external-meeting/get-state": contract(noArgs, () => z.nullable(transcriptionState())),
});
