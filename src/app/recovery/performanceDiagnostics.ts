/*
 * Takes one snapshot of Electron's GPU feature status and of the open web contents, and logs it as
 * a warning instead of plain information when compositing is not active.
 */
import { app, type GPUFeatureStatus, webContents } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { isServerTabContents } from "../../workspaceContents/workspaceContents.ts";
import { isGpuFeatureActive } from "./gpuRecovery.ts";

const logger = createLogger("app");

/** Logs the GPU status and the number of workspace views, to help diagnose reports of slowness. */
export function logPerformanceDiagnostics(): void {
  // The added optional key is read first; when it is absent, the payload reports `rasterization`
  // instead.
  const status: GPUFeatureStatus & { canvas_oop_rasterization?: string } = app.getGPUFeatureStatus();
  const payload = JSON.stringify({
    gpuCompositing: status.gpu_compositing,
    canvasRasterization: status.canvas_oop_rasterization ?? status.rasterization,
    workspaceViewCount: webContents.getAllWebContents().filter(isServerTabContents).length,
  });
  // Both branches log the same payload; only level and text differ.
  if (isGpuFeatureActive(status.gpu_compositing)) {
    logger.info("Rendering diagnostics", payload);
  } else {
    logger.warn(
      "[Performance] GPU compositing is not active; scrolling will be noticeably less smooth.",
      payload,
    );
  }
}
