import type { Undo } from "../../lang/undo.shared.ts";
import { setupDock } from "./dock.ts";
import { setupJumpList } from "./jumpListTasks.ts";
import { setupMeetingPowerSaveBlocker } from "./meetingPowerSave.ts";

/** Holds an integration's undo between its start-up step and its quit step. Both may be repeated. */
function createIntegration(install: () => Undo | undefined) {
  let undo: Undo | undefined;
  return {
    setUp(): void {
      undo ??= install();
    },
    tearDown(): void {
      undo?.();
      undo = undefined;
    },
  };
}

export const dock = createIntegration(setupDock);
export const jumpList = createIntegration(setupJumpList);
export const meetingPowerSaveBlocker = createIntegration(setupMeetingPowerSaveBlocker);
