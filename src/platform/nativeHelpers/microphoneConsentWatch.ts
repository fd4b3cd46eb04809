import { type ChildProcess, spawn } from "node:child_process";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { getWindowsHelperPath } from "./windowsHelper.ts";

const logger = createLogger("windows-helper");

const WATCH_RESTART_BASE_MS = 5000;
const WATCH_MAX_RESTARTS = 5;
const WATCH_HEALTHY_RUN_MS = 10 * MS_PER_MINUTE;
const WATCH_MAX_PENDING_BYTES = 4096;

export interface MicrophoneConsentWatch {
  stop(): void;
  /** True while the helper is reporting changes. Otherwise the caller must poll. */
  isReady(): boolean;
}

/** Calls `onChange` when any application starts or stops using the microphone. */
export function watchWindowsMicrophoneConsent(onChange: () => void): MicrophoneConsentWatch {
  const helper = getWindowsHelperPath();
  if (!helper) return { stop: () => {}, isReady: () => false };

  let current: ChildProcess | undefined;
  let isReady = false;
  let isStopped = false;
  let restarts = 0;
  let restartTimer: ReturnType<typeof setTimeout> | undefined;

  const launch = () => {
    const startedAt = Date.now();
    let child: ChildProcess | undefined;
    let hasEnded = false;
    const end = (error?: unknown) => {
      if (hasEnded) return;
      hasEnded = true;
      if (child === current) {
        current = undefined;
        isReady = false;
      }
      if (error) logger.warn("mic-watch failed", errorLogFields(error));
      if (Date.now() - startedAt >= WATCH_HEALTHY_RUN_MS) restarts = 0;
      scheduleRestart();
    };
    try {
      child = spawn(helper, ["mic-watch"], { stdio: "pipe", windowsHide: true });
      current = child;
      child.on("exit", () => end());
      child.on("error", end);
      child.stdin?.on("error", () => {});
      child.stderr?.resume();
      readLines(child, (lines) => {
        if (child === current && lines.includes("ready")) isReady = true;
        if (lines.includes("ready") || lines.includes("changed")) onChange();
      });
    } catch (error) {
      // `spawn` throws synchronously on Windows if the executable is corrupt or blocked.
      end(error);
    }
  };

  const scheduleRestart = () => {
    if (isStopped || restartTimer) return;
    if (restarts === WATCH_MAX_RESTARTS) {
      logger.warn("mic-watch keeps exiting; meeting detection polls without it");
      return;
    }
    restartTimer = setTimeout(
      () => {
        restartTimer = undefined;
        restarts += 1;
        launch();
      },
      WATCH_RESTART_BASE_MS * 2 ** restarts,
    );
  };

  launch();
  return {
    isReady: () => isReady,
    stop: () => {
      isStopped = true;
      isReady = false;
      clearTimeout(restartTimer);
      restartTimer = undefined;
      // The helper exits when its stdin closes. Clearing `current` keeps late output from setting `isReady`.
      current?.stdin?.end();
      current = undefined;
    },
  };
}

/** Splits stdout into lines. Kills the helper if the buffer exceeds `WATCH_MAX_PENDING_BYTES`. */
function readLines(child: ChildProcess, onLines: (lines: readonly string[]) => void): void {
  let pending = "";
  child.stdout?.setEncoding("utf8").on("data", (text: string) => {
    pending += text;
    if (pending.length > WATCH_MAX_PENDING_BYTES) {
      pending = "";
      child.kill("SIGKILL");
      return;
    }
    const lines = pending.split("\n");
    pending = lines.pop() ?? "";
    onLines(lines.map((line) => line.trim()));
  });
}
