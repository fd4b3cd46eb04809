import type { GPUFeatureStatus } from "electron";
import { runSettings } from "../../settings.ts";
import { emitSafely, emitVetoable } from "../shellEvents.ts";
import { openWindows } from "../windows/desktop.ts";
import { appEvents } from "./appEvents.ts";
import { quit } from "./appQuit.ts";
import { readPendingRelaunches } from "./appRelaunch.ts";
import { commandLine, readBrowserArguments } from "./commandLine.ts";
import { gpuFeatureStatus } from "./gpu.ts";
import { getName } from "./paths.ts";
import { isReady } from "./readiness.ts";

export const applicationControls = {
  describe: () => ({ name: getName(), platform: runSettings().platform, packaged: runSettings().packaged }),
  /** Starts a normal quit, like Ctrl+C or the OS's Quit command. */
  quit,
  readPendingRelaunches,
  readBrowserArguments,
  readSwitch: (name: string) => (commandLine.hasSwitch(name) ? commandLine.getSwitchValue(name) : undefined),

  /** Simulates a click on the dock icon. */
  activate: () =>
    void emitVetoable(
      appEvents,
      "activate",
      openWindows().some((window) => window.isShown()),
    ),
  /** Emits 'open-url'. At launch, macOS delivers it right after 'will-finish-launching', before 'ready'. */
  openUrl(url: string) {
    const open = () => void emitVetoable(appEvents, "open-url", url);
    if (isReady()) open();
    else appEvents.once("will-finish-launching", open);
  },
  /** Returns true if the application handled the activity. */
  continueActivity(type: string, userInfo: unknown, webpageURL?: string): boolean {
    if (!emitVetoable(appEvents, "will-continue-activity", type)) return false;
    return emitVetoable(appEvents, "continue-activity", type, userInfo, { webpageURL });
  },

  setGpuStatus(status: Partial<GPUFeatureStatus>) {
    Object.assign(gpuFeatureStatus, status);
    emitSafely(appEvents, "gpu-info-update");
  },
  /** Emits 'child-process-gone' for a Chromium child process, such as "GPU". */
  emitChildProcessGone: (details: { type: string; reason: string; exitCode: number; name?: string }) =>
    void emitVetoable(appEvents, "child-process-gone", details),
};
