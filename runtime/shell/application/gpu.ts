/*
 * Supplies a fixed status table in which every listed GPU feature counts as enabled; the machine's
 * real hardware is not probed.
 */
import type { GPUFeatureStatus } from "electron";

export const gpuFeatureStatus: GPUFeatureStatus = {
  "2d_canvas": "enabled",
  flash_3d: "enabled",
  flash_stage3d: "enabled",
  flash_stage3d_baseline: "enabled",
  gpu_compositing: "enabled",
  multiple_raster_threads: "enabled_on",
  native_gpu_memory_buffers: "enabled",
  rasterization: "enabled",
  video_decode: "enabled",
  video_encode: "enabled",
  vpx_decode: "enabled",
  webgl: "enabled",
  webgl2: "enabled",
};
