import { powerMonitor } from "electron";

const SYSTEM_IDLE_THRESHOLD_SECONDS = 120;

function getIdleState(thresholdSeconds: number): string {
  try {
    return powerMonitor.getSystemIdleState(thresholdSeconds);
  } catch {
    return "unknown";
  }
}

export function isSystemSessionLocked(): boolean {
  return getIdleState(1) === "locked";
}

/** True if nobody is at the computer. */
export function isSystemUnattended(): boolean {
  return ["idle", "locked"].includes(getIdleState(SYSTEM_IDLE_THRESHOLD_SECONDS));
}
