import type { Undo } from "../../lang/undo.shared.ts";
import { watchWindowsMicrophoneConsent } from "../../platform/nativeHelpers/microphoneConsentWatch.ts";
import type { ActiveInputProcess } from "./detectedMeeting.ts";
import type { MicCheckHelper } from "./mac/micCheck.ts";
import { MacMicrophoneProbe } from "./mac/microphoneOwners.ts";
import { detectWindowsMicrophoneOwners } from "./windows/microphoneOwners.ts";

const NATIVE_HELPER_ERROR_BACKOFF_BASE_MS = 15_000;
const NATIVE_HELPER_ERROR_BACKOFF_MAX_MS = 300_000;

type Processes = readonly ActiveInputProcess[];

export interface MicrophoneWatch {
  /** True if changes are reported, so that polls can be rare. */
  isReady(): boolean;
  readonly stop: Undo;
}

/** Finds the applications that are using the microphone. */
export interface MicrophoneUsers {
  /** True once it is known that this version of the OS cannot report them. */
  readonly isNativeOwnershipDetectionUnsupported: boolean;
  /** After failures, regular polls should wait until then. */
  readonly nativeHelperRetryAfter: number;
  resetNativeHelperBackoff(): void;
  /** Resolves to undefined if the OS did not report them. Never rejects. */
  detectActiveInputProcesses(includeUnknownWindowsApps?: boolean): Promise<Processes | undefined>;
  /** Calls `onChange` when an application starts or stops using the microphone, as far as the OS allows. */
  watch(onChange: () => void): MicrophoneWatch;
  /** Ends the helper that macOS needs for it, which otherwise outlasts each watch. */
  dispose(): void;
}

export function createMicrophoneUsers(
  micCheck: MicCheckHelper,
  listWindowsOwners = detectWindowsMicrophoneOwners,
): MicrophoneUsers {
  const mac = new MacMicrophoneProbe(micCheck);
  const pending = new Map<boolean, Promise<Processes | undefined>>();
  let failures = 0;
  let nativeHelperRetryAfter = 0;

  const resetNativeHelperBackoff = () => {
    failures = 0;
    nativeHelperRetryAfter = 0;
  };

  async function detect(includeUnknown: boolean): Promise<Processes | undefined> {
    const processes = await (process.platform === "darwin"
      ? mac.detectMacInputProcesses()
      : listWindowsOwners(includeUnknown));
    if (processes) {
      resetNativeHelperBackoff();
    } else if (!mac.isNativeOwnershipDetectionUnsupported) {
      const delay = NATIVE_HELPER_ERROR_BACKOFF_BASE_MS * 2 ** failures;
      nativeHelperRetryAfter = Date.now() + Math.min(NATIVE_HELPER_ERROR_BACKOFF_MAX_MS, delay);
      failures += 1;
    }
    return processes;
  }

  return {
    get isNativeOwnershipDetectionUnsupported() {
      return mac.isNativeOwnershipDetectionUnsupported;
    },
    get nativeHelperRetryAfter() {
      return nativeHelperRetryAfter;
    },
    resetNativeHelperBackoff,
    async detectActiveInputProcesses(includeUnknownWindowsApps = false) {
      if (process.platform !== "darwin" && process.platform !== "win32") return undefined;
      if (mac.isNativeOwnershipDetectionUnsupported) return undefined;
      const probe =
        pending.get(includeUnknownWindowsApps) ??
        detect(includeUnknownWindowsApps).finally(() => pending.delete(includeUnknownWindowsApps));
      pending.set(includeUnknownWindowsApps, probe);
      return probe;
    },
    watch(onChange) {
      if (process.platform === "win32") return watchWindowsMicrophoneConsent(onChange);
      if (process.platform === "darwin") mac.startMicWatch(onChange);
      // On macOS the helper answers polls at once, so they need not be rare.
      return { isReady: () => false, stop: () => {} };
    },
    dispose: () => mac.disposeMicWatch(),
  };
}
