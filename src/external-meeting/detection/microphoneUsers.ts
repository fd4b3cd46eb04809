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
  readonly isUnsupported: boolean;
  /** After failures, regular polls should wait until then. */
  readonly retryAt: number;
  resetBackoff(): void;
  /** Resolves to undefined if the OS did not report them. Never rejects. */
  list(includeUnknownWindowsApps?: boolean): Promise<Processes | undefined>;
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
  let retryAt = 0;

  const resetBackoff = () => {
    failures = 0;
    retryAt = 0;
  };

  async function detect(includeUnknown: boolean): Promise<Processes | undefined> {
    const processes = await (process.platform === "darwin"
      ? mac.detect()
      : listWindowsOwners(includeUnknown));
    if (processes) {
      resetBackoff();
    } else if (!mac.isUnsupported) {
      const delay = NATIVE_HELPER_ERROR_BACKOFF_BASE_MS * 2 ** failures;
      retryAt = Date.now() + Math.min(NATIVE_HELPER_ERROR_BACKOFF_MAX_MS, delay);
      failures += 1;
    }
    return processes;
  }

  return {
    get isUnsupported() {
      return mac.isUnsupported;
    },
    get retryAt() {
      return retryAt;
    },
    resetBackoff,
    async list(includeUnknownWindowsApps = false) {
      if (process.platform !== "darwin" && process.platform !== "win32") return undefined;
      if (mac.isUnsupported) return undefined;
      const probe =
        pending.get(includeUnknownWindowsApps) ??
        detect(includeUnknownWindowsApps).finally(() => pending.delete(includeUnknownWindowsApps));
      pending.set(includeUnknownWindowsApps, probe);
      return probe;
    },
    watch(onChange) {
      if (process.platform === "win32") return watchWindowsMicrophoneConsent(onChange);
      if (process.platform === "darwin") mac.startWatch(onChange);
      // On macOS the helper answers polls at once, so they need not be rare.
      return { isReady: () => false, stop: () => {} };
    },
    dispose: () => mac.disposeWatch(),
  };
}
