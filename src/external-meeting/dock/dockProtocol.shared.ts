import type { Undo } from "../../lang/undo.shared.ts";
import type {
  TranscriptionIndicatorCommand,
  TranscriptionIndicatorState,
  TranscriptLine,
} from "../../state/live/transcriptionIndicator.ts";

export const DOCK_STATE_CHANNEL = "transcription-dock/state";
export const DOCK_LEVEL_CHANNEL = "transcription-dock/level";
export const DOCK_LINES_CHANNEL = "transcription-dock/lines";
export const DOCK_LAYOUT_CHANNEL = "transcription-dock/layout";

export const DOCK_COMMANDS: readonly TranscriptionIndicatorCommand[] = ["open", "pause", "resume", "stop"];

export interface DockLayout {
  /** True while the transcript panel is open beside the pill. */
  readonly isExpanded: boolean;
  /** The pill's distance from the window's top. */
  readonly pillTop: number;
}

/** The page's global `transcriptionDock`, which its bridge script provides. */
export interface TranscriptionDockApi {
  ready(): void;
  onState(listener: (state: TranscriptionIndicatorState) => void): Undo;
  /** The listener receives the number of level dots to light, from 0 to 3. */
  onLevel(listener: (litDots: number) => void): Undo;
  onLines(listener: (lines: readonly TranscriptLine[]) => void): Undo;
  onLayout(listener: (layout: DockLayout) => void): Undo;
  sendCommand(command: TranscriptionIndicatorCommand): void;
  setHover(isHovered: boolean): void;
  /** Moves the pill's top to this y position on the screen. */
  moveTo(screenY: number): void;
}
