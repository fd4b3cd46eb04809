import type { CrashReporter } from "electron";
import { unbuilt } from "./unbuilt.ts";

/** No process of the stand-in leaves an image of its memory, so there is nothing to collect. */
export const crashReporter: CrashReporter = {
  start() {},
  getLastCrashReport: () => null as never,
  getUploadedReports: () => [],
  ...unbuilt("crashReporter", [
    "addExtraParameter",
    "getParameters",
    "getUploadToServer",
    "removeExtraParameter",
    "setUploadToServer",
  ]),
};
