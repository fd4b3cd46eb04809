/*
 * Defines what passes between the main process and the island's page, and computes how large the
 * island is. The main process sends a whole `CallIslandState`, and the page answers with
 * readiness, hover reports and commands. The window's size is derived from the island's, so a
 * change to the widths here resizes both.
 */
import type { DESKTOP_CALL_COMMANDS } from "../../ipc/contracts/ownedWindowContracts.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";

/** Messages to the island's page. */
export const ISLAND_STATE_CHANNEL = "call-island/state";
export const ISLAND_HIDE_CHANNEL = "call-island/hide";

export interface CallSpeaker {
  readonly name: string;
  readonly avatarUrl: string | null;
}

/** A call as its hosted page reports it. */
export interface ActiveCallState {
  readonly meetingHash: string;
  readonly title: string;
  readonly joinedAt: number;
  readonly isMicMuted: boolean;
  readonly isCameraOff: boolean;
  readonly isMicDisabled: boolean;
  readonly isCameraDisabled: boolean;
  readonly isMicPending: boolean;
  readonly isCameraPending: boolean;
  readonly isScreenSharing: boolean;
  readonly isLocalSpeaking: boolean;
  readonly participantCount: number;
  readonly activeSpeakers: readonly CallSpeaker[];
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface CallIslandState {
  readonly call: ActiveCallState;
  readonly notch: Size;
  readonly isExpanded: boolean;
}

export type CallCommand = (typeof DESKTOP_CALL_COMMANDS)[number];
export type CallIslandCommand = CallCommand | "open";

/** Exposed to the island's page as `callIsland`. */
export interface CallIslandApi {
  ready(): void;
  onState(listener: (state: CallIslandState) => void): Undo;
  onHide(listener: () => void): Undo;
  setHovered(isHovered: boolean): void;
  command(command: CallIslandCommand): void;
}

export type PointerKind = "move" | "leave" | "down" | "up";

/** The parts on either side of the notch. */
const EAR_WIDTH = 80;
const MIN_EXPANDED_WIDTH = 380;
const CONTROLS_HEIGHT = 113;
/** The rounded transition to the screen's top edge, on either side of the island. */
const SHOULDER_WIDTH = 8;

export function getIslandSize(notch: Size, isExpanded: boolean): Size {
  const width = notch.width + 2 * EAR_WIDTH;
  if (!isExpanded) return { width, height: notch.height };
  // The minimum width counts only for notches narrower than 220. A notch of 200 by 32 gives
  // max(380, 360) = 380 by 145, while one 240 wide keeps its collapsed width of 400 and grows in
  // height only.
  return { width: Math.max(MIN_EXPANDED_WIDTH, width), height: notch.height + CONTROLS_HEIGHT };
}

export function getIslandWindowSize(notch: Size, isExpanded: boolean): Size {
  const { width, height } = getIslandSize(notch, isExpanded);
  // Rounded up so that a fractional notch doesn't cut off the island's edge: 185.5 by 32.5,
  // collapsed, needs 361.5 by 32.5 and gets 362 by 33.
  return { width: Math.ceil(width + 2 * SHOULDER_WIDTH), height: Math.ceil(height) };
}
