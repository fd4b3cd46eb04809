import { spawn } from "node:child_process";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { HelperWatch } from "./helperWatch.ts";
import { getWindowsHelperPath } from "./windowsHelper.ts";

const logger = createLogger("windows-helper");

export interface MicrophoneConsentWatch {
  stop(): void;
  /** True while the helper is reporting changes. Otherwise the caller must poll. */
  isReady(): boolean;
}

/** Calls `onChange` when any application starts or stops using the microphone. */
export function watchWindowsMicrophoneConsent(onChange: () => void): MicrophoneConsentWatch {
  const helper = getWindowsHelperPath();
  if (!helper) return { stop: () => {}, isReady: () => false };

  let isReady = false;
  const watch = new HelperWatch({
    spawn: () => spawn(helper, ["mic-watch"], { stdio: "pipe", windowsHide: true }),
    onLines: (lines) => {
      if (lines.includes("ready")) isReady = true;
      if (lines.includes("ready") || lines.includes("changed")) onChange();
    },
    onEnd: (error) => {
      isReady = false;
      if (error) logger.warn("mic-watch failed", errorLogFields(error));
      return true;
    },
    onGiveUp: () => logger.warn("mic-watch keeps exiting; meeting detection polls without it"),
    maxLineLength: 4096,
    restartBaseMs: 5000,
    healthyRunMs: 10 * MS_PER_MINUTE,
  });
  return {
    isReady: () => isReady,
    stop: () => {
      isReady = false;
      watch.stop();
    },
  };
}
