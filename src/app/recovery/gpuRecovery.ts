/*
 * Relaunches the app without GPU acceleration when the GPU process keeps crashing. A repeated
 * crash either leads straight to `relaunchWithSoftwareRendering` or arms a timer that leads there
 * through a prompt. Module variables hold the time of the last crash and allow one timer, one
 * prompt and one relaunch at a time. Setup must run once per process, since a second listener
 * would handle each crash twice and take the first one for a repeat.
 */
import { app, type Details, type MessageBoxOptions } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { relaunchApp, relaunchAppUnasked } from "../../lifecycle/relaunch.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { showMessageBoxInFront } from "../../platform/messageBoxInFront.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { isMeetingDisruptionRisk } from "../../workspaceContents/disruptionRisk.ts";
import { getAllWebContents, isServerTabContents } from "../../workspaceContents/workspaceContents.ts";
import { X11_ARGUMENT } from "../launch/chromiumSwitches.ts";

const logger = createLogger("app");

/**
 * Chromium's `RESULT_CODE_GPU_EXIT_ON_CONTEXT_LOST`, on Windows and as a POSIX wait status. The GPU process ends
 * itself when the graphics driver is reset, for example by a wake from sleep or a docking station.
 */
const CONTEXT_LOST_EXIT_CODES: readonly number[] = [34, 34 << 8];
const REPEATED_CRASH_WINDOW_MS = MS_PER_MINUTE;
const GPU_RECOVERY_PROMPT_RETRY_MS = 5000;

/**
 * Infinitely long ago, so the first crash is never taken for a repeat.
 */
let previousCrashAt = Number.NEGATIVE_INFINITY;
let isRelaunching = false;
let deferredPromptTimer: NodeJS.Timeout | undefined;
let isPromptOpen = false;
let isDeferredByCall = false;

/**
 * Chromium restarts a crashed GPU process. If it crashes again within a minute, relaunch with software
 * rendering: immediately if no workspace view is open, otherwise after the user confirms, and never during a
 * call.
 */
export function setupGpuCrashHandler(): void {
  if (process.argv.includes("--disable-gpu")) return;
  app.on("child-process-gone", (_event, details) => handleChildProcessGone(details));
  app.once("gpu-info-update", logGpuStatus);
}

function handleChildProcessGone({ type, reason, exitCode }: Details): void {
  if (type !== "GPU" || reason === "clean-exit" || isRelaunching) return;
  // Returns before `previousCrashAt` is updated, so a driver reset does not make the next real
  // crash a repeat.
  if (CONTEXT_LOST_EXIT_CODES.includes(exitCode)) return;
  // `performance.now()` stands still while the computer sleeps. `Date.now()` may be set back.
  const now = Date.now();
  // `Math.abs` covers a clock that was set back. After a one-hour step back, the difference is
  // about -3,600,000 ms, which would pass as repeated without it.
  const isRepeated = Math.abs(now - previousCrashAt) <= REPEATED_CRASH_WINDOW_MS;
  previousCrashAt = now;
  if (!isRepeated) {
    logger.warn("GPU process exited unexpectedly; the browser engine gets one automatic recovery attempt", {
      reason,
    });
  } else if (isMeetingDisruptionRisk()) {
    logger.warn(
      "GPU process crashed again during a live call; deferring the recovery restart until the call ends",
      { reason },
    );
    isDeferredByCall = true;
    scheduleDeferredPrompt();
  } else if (getAllWebContents().some(isServerTabContents)) {
    scheduleDeferredPrompt();
  } else {
    void relaunchWithSoftwareRendering(relaunchAppUnasked);
  }
}

/**
 * Checks again every 5 seconds until no terminal action or call is in the way. Further crashes do
 * not add timers or prompts.
 */
function scheduleDeferredPrompt(): void {
  if (deferredPromptTimer || isPromptOpen) return;
  deferredPromptTimer = setTimeout(() => {
    // Must be cleared first, or the guard above would stop the timer from being armed again.
    deferredPromptTimer = undefined;
    if (isTerminalActionActive() || isMeetingDisruptionRisk()) scheduleDeferredPrompt();
    else void offerRecovery();
  }, GPU_RECOVERY_PROMPT_RETRY_MS);
  // A pending prompt must not keep the process alive.
  deferredPromptTimer.unref();
}

async function offerRecovery(): Promise<void> {
  isPromptOpen = true;
  const isAgreed = await confirmRecovery();
  // Must be reset before `scheduleDeferredPrompt` runs below, which does nothing while a prompt is
  // open.
  isPromptOpen = false;
  isDeferredByCall = false;
  // A crash during the prompt can already have started a relaunch, if the last workspace view was
  // closed by then.
  if (isRelaunching) return;
  if (!isAgreed) logger.info("GPU recovery restart postponed by the user");
  else if (isMeetingDisruptionRisk()) scheduleDeferredPrompt();
  else await relaunchWithSoftwareRendering(relaunchApp);
}

async function confirmRecovery(): Promise<boolean> {
  try {
    if (!(await askToRestartForGpuRecovery(isDeferredByCall))) return false;
    // A call may have started while the first prompt was open, so this asks about it.
    return await confirmMeetingDisruption("restart", { parentWindow: getLiveRootWindow() });
  } catch (error) {
    logger.warn("Could not show the GPU recovery prompt", error);
    return false;
  }
}

async function askToRestartForGpuRecovery(wasInCall: boolean): Promise<boolean> {
  if (isRootWindowInTerminalDrain()) return false;
  const options: MessageBoxOptions = {
    type: "warning",
    title: t("dialog.gpuRecovery.title"),
    message: t("dialog.gpuRecovery.message"),
    detail: t(wasInCall ? "dialog.gpuRecovery.detail" : "dialog.gpuRecovery.detailWithoutCall"),
    buttons: [t("dialog.gpuRecovery.restart"), t("dialog.gpuRecovery.later")],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  };
  return (await showMessageBoxInFront(options, getLiveRootWindow())) === 0;
}

async function relaunchWithSoftwareRendering(relaunch: typeof relaunchApp): Promise<void> {
  // Otherwise a waiting prompt could offer a restart that is already under way.
  clearTimeout(deferredPromptTimer);
  deferredPromptTimer = undefined;
  isRelaunching = true;
  // Without an X server, Electron would not start with this switch.
  const usesX11 = process.platform === "linux" && Boolean(process.env.DISPLAY);
  logger.warn(
    usesX11
      ? "GPU process crashed, disabling GPU and relaunching with X11"
      : "GPU process crashed, relaunching with software rendering",
  );
  const switches = usesX11 ? ["--disable-gpu", X11_ARGUMENT] : ["--disable-gpu"];
  // Unpackaged builds keep the switches that the developer passed.
  const kept = app.isPackaged ? [] : process.argv.slice(2).filter(shouldKeepOnRelaunch);
  // A false result means that the relaunch did not go ahead. Clearing the flag lets a later crash
  // try again.
  isRelaunching = await relaunch(...switches, ...kept);
}

/**
 * Drops switches that are chosen anew for the relaunch, and arguments that would repeat a one-time
 * action such as a data reset or opening a link.
 */
function shouldKeepOnRelaunch(argument: string): boolean {
  return !(
    argument === "--disable-gpu" ||
    argument === "--reset-app-data" ||
    argument.startsWith("--ozone-platform=") ||
    argument.includes("://")
  );
}

function logGpuStatus(): void {
  const status = app.getGPUFeatureStatus();
  if (isGpuFeatureActive(status.gpu_compositing) && isGpuFeatureActive(status.webgl)) {
    logger.info("GPU features status:", JSON.stringify(status));
  } else {
    logger.warn(
      "GPU features unavailable; keeping hardware acceleration enabled unless the GPU process crashes",
      JSON.stringify(status),
    );
  }
}

/**
 * Goes by the start of the status: "disabled_software" and "unavailable_off" are inactive,
 * "enabled" is active. A missing status counts as inactive.
 */
export function isGpuFeatureActive(status: string | undefined): boolean {
  return status !== undefined && !/^(disabled|unavailable)/.test(status);
}
