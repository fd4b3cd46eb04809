import type { CrashReporter } from "electron";
import { unbuilt } from "../unbuilt.ts";

/** The stand-in writes no crash dumps, so there is nothing to collect. */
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
