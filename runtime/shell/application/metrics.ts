/*
 * Builds a one-entry snapshot from Node's own process figures, measured anew on each call.
 */
import type { ProcessMetric } from "electron";

/** Reports the main process only, not Chromium's processes. */
export function getAppMetrics(): ProcessMetric[] {
  // `rss` counts bytes, so 52,428,800 is reported as 51,200.
  const workingSetSize = Math.round(process.memoryUsage().rss / 1024);
  return [
    {
      pid: process.pid,
      type: "Browser",
      creationTime: Date.now() - process.uptime() * 1000,
      cpu: { percentCPUUsage: 0, idleWakeupsPerSecond: 0 },
      memory: { workingSetSize, peakWorkingSetSize: workingSetSize },
    },
  ];
}
