/*
 * Lists the applications that are recording, by checking the open sessions in the registry against
 * the running processes. Each session is resolved to an application and the programs it may run
 * as, and counts if one of these started early enough to own it. Verdicts are kept for 30 seconds
 * per session, so that frequent polls seldom need the process list. If either source can't be read
 * the result is undefined, which callers must tell apart from an empty list.
 */
import { createLogger } from "../../../logging/logger.shared.ts";
import type { ActiveInputProcess } from "../detectedMeeting.ts";
import {
  type ActiveConsentEntry,
  type ConsentEntryIdentity,
  getExpectedImageNames,
  isZorbelConsentEntry,
  resolveWindowsMicrophoneConsentEntry,
} from "./consentEntries.ts";
import { createConsentStoreReader } from "./consentStore.ts";
import { type LiveProcessQuery, queryWindowsLiveProcesses } from "./liveProcesses.ts";

const logger = createLogger("external-meeting/windows-mic");

/**
 * An application that crashes can therefore be reported for up to this long afterwards.
 */
const LIVENESS_VERDICT_TTL_MS = 30_000;
const MAX_LIVENESS_VERDICTS = 256;
/** How much later than its microphone session a process may seem to have started. */
const PROCESS_START_CLOCK_TOLERANCE_MS = 5000;

interface LivenessVerdict {
  readonly isLive: boolean;
  readonly expiresAtMs: number;
}

interface Candidate extends ConsentEntryIdentity {
  readonly startedAtMs: number;
  /**
   * In lower case with ".exe", to match the names in the process list. Empty for a package that is
   * not a known meeting application.
   */
  readonly imageNames: readonly string[];
}

type UnavailableReason = "consent-store" | "process-liveness";

const UNAVAILABLE_MESSAGES: Readonly<Record<UnavailableReason, string>> = {
  "consent-store": "Microphone consent store coverage is incomplete; detection unavailable",
  "process-liveness": "Process list is unreadable; detection unavailable",
};

interface OwnerProbeOptions {
  readonly readConsentEntries?: () => Promise<readonly ActiveConsentEntry[] | undefined>;
  readonly queryLiveProcesses?: LiveProcessQuery;
}

/** Returns a function that lists the applications that use the microphone on Windows. */
export function createWindowsMicrophoneProbe({
  readConsentEntries = createConsentStoreReader(),
  queryLiveProcesses = queryWindowsLiveProcesses,
}: OwnerProbeOptions = {}) {
  const livenessVerdictBySession = new Map<string, LivenessVerdict>();
  let unavailableReason: UnavailableReason | undefined;

  // Logs only when the state changes, so that a lasting failure is not repeated at each poll. The
  // state starts as available, so a first success logs nothing.
  function reportAvailability(reason?: UnavailableReason): void {
    if (reason === unavailableReason) return;
    unavailableReason = reason;
    if (reason) logger.error(UNAVAILABLE_MESSAGES[reason]);
    else logger.debug("Windows microphone-owner detection recovered");
  }

  /** Returns false if the processes can't be listed. */
  async function checkLiveness(candidates: readonly Candidate[]): Promise<boolean> {
    const now = Date.now();
    // Must come before the filter below, which takes every verdict still in the map as valid.
    for (const [key, { expiresAtMs }] of livenessVerdictBySession)
      if (expiresAtMs <= now) livenessVerdictBySession.delete(key);
    const unchecked = candidates.filter(
      (candidate) => !livenessVerdictBySession.has(getSessionKey(candidate)),
    );
    if (unchecked.length === 0) return true;

    // One query covers the programs of all unchecked sessions.
    const processes = await queryLiveProcesses(new Set(unchecked.flatMap(({ imageNames }) => imageNames)));
    if (!processes) return false;
    if (livenessVerdictBySession.size + unchecked.length > MAX_LIVENESS_VERDICTS)
      livenessVerdictBySession.clear();
    for (const candidate of unchecked) {
      const { imageNames, startedAtMs } = candidate;
      // A process that started after the session can't have opened it; the application probably
      // crashed and was restarted. For a session begun at 100,000 ms, a process from 104,000 still
      // counts, but one from 106,000 does not. An unknown start, 0, counts.
      const isLive = processes.some(
        (process) =>
          imageNames.includes(process.imageName) &&
          process.startedAtMs <= startedAtMs + PROCESS_START_CLOCK_TOLERANCE_MS,
      );
      livenessVerdictBySession.set(getSessionKey(candidate), {
        isLive,
        expiresAtMs: Date.now() + LIVENESS_VERDICT_TTL_MS,
      });
    }
    return true;
  }

  /**
   * Resolves to undefined if the registry or the list of processes cannot be read. `includeUnknown` adds
   * applications that are not known for meetings. An application that crashed while recording is left out.
   */
  return async function detectWindowsMicrophoneOwners(
    includeUnknown = false,
  ): Promise<ActiveInputProcess[] | undefined> {
    const entries = await readConsentEntries();
    if (!entries) {
      reportAvailability("consent-store");
      return undefined;
    }
    const candidates = entries
      .map(({ keyPath, startedAtMs }): Candidate => {
        const identity = resolveWindowsMicrophoneConsentEntry(keyPath);
        return { ...identity, startedAtMs, imageNames: getExpectedImageNames(identity) };
      })
      .filter((candidate) => candidate.appName || (includeUnknown && !isZorbelConsentEntry(candidate)));
    // An empty list of names could never match a process, so such candidates must not be judged by
    // the process list.
    const verifiable = candidates.filter(({ imageNames }) => imageNames.length > 0);
    if (verifiable.length > 0 && !(await checkLiveness(verifiable))) {
      reportAvailability("process-liveness");
      return undefined;
    }
    // Reached only when both sources were readable, so that recovery is not announced while the
    // process list still fails.
    reportAvailability();
    const live = verifiable.filter(
      (candidate) => livenessVerdictBySession.get(getSessionKey(candidate))?.isLive,
    );
    // These occur only with `includeUnknown`, and are reported on the word of the registry alone.
    const unverifiable = candidates.filter(({ imageNames }) => imageNames.length === 0);
    return toWindowsActiveInputProcesses([...live, ...unverifiable]);
  };
}

/**
 * The start is part of the key, so that a new recording by the same application gets its own
 * verdict. Registry paths do not depend on case.
 */
const getSessionKey = ({ keyPath, startedAtMs }: Candidate) => `${keyPath.toLowerCase()}|${startedAtMs}`;

/** Both registry hives can have the same key. */
function toWindowsActiveInputProcesses(owners: readonly Candidate[]): ActiveInputProcess[] {
  const byKey = new Map<string, ActiveInputProcess>();
  for (const { keyPath, appName, executablePath, startedAtMs } of owners) {
    // An unknown program at C:\Tools\rec.exe is called rec.exe. An unknown package has no path and
    // gets the general name.
    const name = appName ?? executablePath?.split("\\").at(-1) ?? "Unknown application";
    // The registry gives no process id, hence 0. The key path serves as the identifier by which
    // `sourceKey` recognizes an application without a known name.
    byKey.set(keyPath.toLowerCase(), { pid: 0, name, bundleIdentifier: keyPath, startedAtMs });
  }
  return [...byKey.values()];
}

/**
 * Callers of this instance share its verdicts and its availability state.
 */
export const detectWindowsMicrophoneOwners = createWindowsMicrophoneProbe();
