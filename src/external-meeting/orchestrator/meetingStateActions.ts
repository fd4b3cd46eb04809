/*
 * Turns each step of a meeting into a write of the shared state. `detected` and `ended` begin from
 * the blank state, so nothing of an earlier meeting remains, while the other actions merge their
 * fields into what is there.
 */
import {
  type ExternalMeetingState,
  externalMeetingAtom,
  NO_EXTERNAL_MEETING,
  setExternalMeeting,
} from "../../state/live/meetingState.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";

/**
 * Fields that are not named keep their values: `paused` leaves `status` and `startedAt` as they
 * were.
 */
function change(changes: Partial<ExternalMeetingState>): void {
  setExternalMeeting({ ...desktopStore.get(externalMeetingAtom), ...changes });
}

/** The only writers of `externalMeetingAtom`, which the toolbar, the menus and the tray show. */
export const externalMeetingActions = {
  detected: (platform: string, processName: string) =>
    setExternalMeeting({ ...NO_EXTERNAL_MEETING, status: "detected", platform, processName }),
  accepted: () => change({ status: "accepted", audioLevel: 0 }),
  labeled: (label: string) => change({ platform: label }),
  creating: () => change({ status: "creating", audioLevel: 0 }),
  created: (meetingHash: string, meetingId: number | null) =>
    change({ status: "capturing", meetingHash, meetingId, audioLevel: 0 }),
  streaming: () => change({ status: "streaming", startedAt: Date.now(), pausedAt: null }),
  paused: (pausedAt: number) => change({ pausedAt }),
  // The caller supplies the start time here, whereas `streaming` reads the clock.
  resumed: (startedAt: number | null) => change({ pausedAt: null, startedAt }),
  error: (error: string) => change({ status: "error", error, audioLevel: 0 }),
  audioLevel: (audioLevel: number) => change({ audioLevel }),
  /** No meeting is offered or transcribed any more. */
  ended: () => setExternalMeeting(NO_EXTERNAL_MEETING),
};
