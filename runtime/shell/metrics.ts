import type { ProcessMetric } from "electron";

/** Of this process alone: the browser's processes are its own affair. */
export function getAppMetrics(): ProcessMetric[] {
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
