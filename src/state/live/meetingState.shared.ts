/*
 * Holds the progress of one external meeting's transcription as a read-only snapshot in a single
 * atom, and in a second atom whether detection works at all. Each setter comes from
 * syncAtomFromMain and is tied to its atom by a name string. The snapshot is replaced as a whole,
 * and small derived atoms pick single fields out of it.
 */
import { atom } from "jotai/vanilla";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

export type ExternalMeetingStatus =
  "idle" | "detected" | "accepted" | "creating" | "capturing" | "streaming" | "error";

/** Progress of transcribing a meeting that runs in another application. */
export interface ExternalMeetingState {
  readonly status: ExternalMeetingStatus;
  readonly platform: string | null;
  readonly processName: string | null;
  readonly meetingHash: string | null;
  readonly meetingId: number | null;
  readonly startedAt: number | null;
  readonly pausedAt: number | null;
  readonly error: string | null;
  readonly audioLevel: number;
}

export const NO_EXTERNAL_MEETING: ExternalMeetingState = {
  status: "idle",
  platform: null,
  processName: null,
  meetingHash: null,
  meetingId: null,
  startedAt: null,
  pausedAt: null,
  error: null,
  audioLevel: 0,
};

export const externalMeetingAtom = atom(NO_EXTERNAL_MEETING);
export const setExternalMeeting = syncAtomFromMain(externalMeetingAtom, "externalMeeting");

/**
 * Derived atoms notify only when their own result changes, so readers of the status are not woken
 * by an update that changes just audioLevel.
 */
export const externalMeetingStatusAtom = atom((get) => get(externalMeetingAtom).status);
export const externalMeetingPausedAtAtom = atom((get) => get(externalMeetingAtom).pausedAt);

/**
 * A pause has no status of its own, so a paused meeting still counts as live.
 */
export function isExternalTranscriptionLive(status: ExternalMeetingStatus): boolean {
  return status === "accepted" || status === "creating" || status === "capturing" || status === "streaming";
}

/** Whether meetings can be detected on this machine. "unknown" until the detector has reported. */
export const externalMeetingDetectionAvailabilityAtom = atom<"unknown" | "available" | "unavailable">(
  "unknown",
);
export const setExternalMeetingDetectionAvailability = syncAtomFromMain(
  externalMeetingDetectionAvailabilityAtom,
  "externalMeetingDetectionAvailability",
);
