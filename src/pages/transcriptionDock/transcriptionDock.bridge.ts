/*
 * Exposes the dock's API to its page as a global. State, level, lines and layout come in through
 * subscriptions to the main process, while the page's reports go out as messages whose values are
 * checked or narrowed first.
 */
import { contextBridge } from "electron";
import {
  DOCK_COMMANDS,
  DOCK_LAYOUT_CHANNEL,
  DOCK_LEVEL_CHANNEL,
  DOCK_LINES_CHANNEL,
  DOCK_STATE_CHANNEL,
  type DockLayout,
  type TranscriptionDockApi,
} from "../../external-meeting/dock/dockProtocol.shared.ts";
import { sendReport, subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import type { TranscriptionIndicatorState, TranscriptLine } from "../../state/live/transcriptionIndicator.ts";

const transcriptionDock: TranscriptionDockApi = {
  ready: () => sendReport("transcription-dock/ready"),
  onState: (listener) =>
    subscribeToMain(DOCK_STATE_CHANNEL, (state) => listener(state as TranscriptionIndicatorState)),
  onLevel: (listener) =>
    subscribeToMain(DOCK_LEVEL_CHANNEL, (litDots) => {
      if (typeof litDots === "number") listener(litDots);
    }),
  onLines: (listener) =>
    subscribeToMain(DOCK_LINES_CHANNEL, (lines) => listener(lines as readonly TranscriptLine[])),
  onLayout: (listener) => subscribeToMain(DOCK_LAYOUT_CHANNEL, (layout) => listener(layout as DockLayout)),
  sendCommand(command) {
    // A command that is not in the list is dropped without an error.
    if (DOCK_COMMANDS.includes(command)) sendReport("transcription-dock/command", command);
  },
  // Anything but true is reported as false.
  setHover: (isHovered) => sendReport("transcription-dock/hover", isHovered === true),
  moveTo(screenY) {
    // NaN, infinities and values that are not numbers are dropped.
    if (Number.isFinite(screenY)) sendReport("transcription-dock/move", screenY);
  },
};

contextBridge.exposeInMainWorld("transcriptionDock", transcriptionDock);
