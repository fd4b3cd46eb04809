import { markShellControlMediaInput } from "../../workspaceContents/mediaControlInput.ts";
import { bringCallWorkspaceForward } from "../incoming/bringCallWorkspaceForward.ts";
import type { CallIslandCommand } from "./islandProtocol.shared.ts";
import type { LiveCall } from "./liveCalls.ts";

const PAGE_CALL_COMMAND_CHANNEL = "call-island/page-command";

/**
 * Runs the command of a control outside the call's page. `isControlCurrent` returns false once that control is
 * gone or shows another call.
 */
export function runCallCommand(
  command: CallIslandCommand,
  { page, state }: LiveCall,
  isControlCurrent: () => boolean,
): void {
  if (command === "open") {
    bringCallWorkspaceForward(page.id);
    return;
  }
  if (command === "toggle-mic" && state.isMicDisabled) return;
  if (command === "toggle-camera" && state.isCameraDisabled) return;
  const turnsOn =
    command === "toggle-mic" ? state.isMicMuted : command === "toggle-camera" && state.isCameraOff;
  // The page will ask for the device, and may have had no input of its own for a long time.
  if (turnsOn) markShellControlMediaInput(page, isControlCurrent);
  page.send(PAGE_CALL_COMMAND_CHANNEL, command);
}
