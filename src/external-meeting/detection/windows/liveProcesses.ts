/*
 * Finds the running processes of given programs and when each started. The helper is asked first;
 * if its answer is missing or malformed, tasklist lists the processes and PowerShell reads their
 * starts. Those slow reads are remembered by process id between calls, and stop for ten minutes
 * after a failure, during which unread processes are returned with an unknown start. An unreadable
 * process list gives undefined, whereas an empty array means that none of the programs runs.
 */
import * as z from "zod/mini";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { runWindowsHelper } from "../../../platform/nativeHelpers/windowsHelper.ts";
import {
  runWindowsSystemTool,
  WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS,
} from "../../../platform/windowsSystem.ts";

const logger = createLogger("external-meeting/windows-processes");

const PROCESS_QUERY_LIMITS = { timeout: WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS, maxBuffer: 4_194_304 };
const PROCESS_START_QUERY_FAILURE_BACKOFF_MS = 10 * MS_PER_MINUTE;
const PROCESS_START_QUERY_BATCH_SIZE = 256;
const MAX_RELEVANT_PROCESS_COUNT = 4096;
const MAX_WINDOWS_IMAGE_NAME_LENGTH = 260;
/**
 * Process ids are unsigned 32-bit numbers on Windows.
 */
const MAX_PROCESS_ID = 0xffff_ffff;

interface ProcessIdentity {
  /** The program's file name in lower case. */
  readonly imageName: string;
  readonly pid: number;
}

export interface ProcessStartObservation extends ProcessIdentity {
  /** 0 if unknown. */
  readonly startedAtMs: number;
}

const normalizeImageName = (name: string) => name.trim().toLowerCase();
const isImageName = (name: string) => name.length > 0 && name.length <= MAX_WINDOWS_IMAGE_NAME_LENGTH;
const isProcessId = (pid: number) => Number.isInteger(pid) && pid >= 1 && pid <= MAX_PROCESS_ID;

const helperProcessAnswer = z.object({
  processes: z
    .array(
      z.object({
        imageName: z.string(),
        pid: z.int().check(z.minimum(1), z.maximum(MAX_PROCESS_ID)),
        startedAtMs: z.unknown(),
      }),
    )
    .check(z.maxLength(MAX_RELEVANT_PROCESS_COUNT)),
});

/** Returns undefined for a malformed answer. */
function parseWindowsHelperProcessStarts(
  answer: unknown,
  imageNames: ReadonlySet<string>,
): ProcessStartObservation[] | undefined {
  // One malformed name or id rejects the whole answer, but an unusable start only makes that start
  // unknown. A negative start also becomes 0.
  return helperProcessAnswer
    .safeParse(answer)
    .data?.processes.map(({ imageName, pid, startedAtMs }) => ({
      imageName: normalizeImageName(imageName),
      pid,
      startedAtMs: Number.isSafeInteger(startedAtMs) ? Math.max(0, Number(startedAtMs)) : 0,
    }))
    .filter(({ imageName }) => imageNames.has(imageName));
}

/** Parses what `tasklist /fo csv /nh` prints. */
function parseWindowsProcessIdentities(output: string): ProcessIdentity[] {
  return output.split("\n").flatMap((line) => {
    // The line "Zoom.exe","1234","Console",... gives zoom.exe and 1234. A line that does not match
    // leaves the name empty and is dropped below.
    const [, quotedName = "", pid] = /^"((?:[^"]|"")*)","(\d{1,10})",/.exec(line.trim()) ?? [];
    const identity = { imageName: normalizeImageName(quotedName.replaceAll('""', '"')), pid: Number(pid) };
    return isImageName(identity.imageName) && isProcessId(identity.pid) ? [identity] : [];
  });
}

/**
 * The script prints each process as "<name>.exe", its id and its start in Unix milliseconds, separated by tabs.
 * If a process has ended meanwhile, PowerShell would exit with 1 although it has printed the others.
 */
function buildWindowsProcessStartCommand(pids: readonly number[]): string {
  // The ids become part of the script's text, so each must be a plain integer. The probe meets
  // these conditions: its ids are checked keys of a map, cut into batches of at most 256.
  const isValid =
    pids.length > 0 &&
    pids.length <= PROCESS_START_QUERY_BATCH_SIZE &&
    pids.every(isProcessId) &&
    new Set(pids).size === pids.length;
  if (!isValid) throw new Error("Windows process-start query requires unique valid pids");
  return (
    `Get-Process -Id ${pids.join(",")} -ErrorAction SilentlyContinue | ForEach-Object { ` +
    "$start = 'unreadable'; " +
    "try { $start = ([DateTimeOffset]$_.StartTime.ToUniversalTime()).ToUnixTimeMilliseconds() } catch {}; " +
    "'{0}.exe{1}{2}{1}{3}' -f $_.ProcessName, [char]9, $_.Id, $start }; exit 0"
  );
}

function parseWindowsProcessStartObservations(output: string): ProcessStartObservation[] {
  return output.split("\n").flatMap((line) => {
    // A start is either digits or the script's word for one it could not read, which becomes 0. A
    // printed 0 is rejected below, so that it can't pass for an unknown start.
    const [, name = "", pid, start] = /^([^\t]+)\t(\d{1,10})\t(\d{1,17}|unreadable)$/.exec(line.trim()) ?? [];
    const startedAtMs = start === "unreadable" ? 0 : Number(start);
    const process = { imageName: normalizeImageName(name), pid: Number(pid), startedAtMs };
    const isValid =
      isImageName(process.imageName) &&
      isProcessId(process.pid) &&
      (start === "unreadable" || (Number.isSafeInteger(startedAtMs) && startedAtMs > 0));
    return isValid ? [process] : [];
  });
}

interface ProcessTools {
  /** Undefined if the list can't be read. */
  readonly listProcesses: () => Promise<readonly ProcessIdentity[] | undefined>;
  readonly readProcessStarts: (
    pids: readonly number[],
  ) => Promise<readonly ProcessStartObservation[] | undefined>;
}

export type LiveProcessQuery = (
  imageNames: ReadonlySet<string>,
) => Promise<readonly ProcessStartObservation[] | undefined>;

/**
 * Returns a query for the running processes of some programs, or undefined if they can't be listed. Reading the
 * start of a process is slow, so it is done once for each program, and again only when that process is gone.
 */
export function createWindowsProcessLivenessProbe({
  listProcesses,
  readProcessStarts,
}: ProcessTools): LiveProcessQuery {
  // Lives as long as the probe. A record holds for a process only while both its id and its
  // program's name match the current list.
  const startsByPid = new Map<number, ProcessStartObservation>();
  // Until this time, starts are not read again after a failure.
  let retryStartsAt = 0;

  // Reads the batches one after another: 600 ids make batches of 256, 256 and 88. If one fails,
  // the starts from the others are given up too.
  async function readStarts(
    pids: readonly number[],
  ): Promise<readonly ProcessStartObservation[] | undefined> {
    const found = new Map<number, ProcessStartObservation>();
    for (let first = 0; first < pids.length; first += PROCESS_START_QUERY_BATCH_SIZE) {
      const batch = await readProcessStarts(pids.slice(first, first + PROCESS_START_QUERY_BATCH_SIZE));
      // An id that an earlier batch has already returned was not asked for in this one, so the
      // output can't be relied on.
      if (!batch || batch.some(({ pid }) => found.has(pid))) return undefined;
      for (const process of batch) found.set(process.pid, process);
    }
    return [...found.values()];
  }

  return async (imageNames) => {
    if (imageNames.size === 0) return [];
    const wanted = new Set([...imageNames].map(normalizeImageName));
    const listed = await listProcesses();
    if (!listed) return undefined;
    const listedPids = new Set(listed.map(({ pid }) => pid));
    // Windows reuses process ids, so the record of a process that has ended must not be left for
    // its successor. Deleting from a map while iterating over it is allowed.
    for (const pid of startsByPid.keys()) if (!listedPids.has(pid)) startsByPid.delete(pid);

    const running = new Map<number, string>();
    for (const { imageName: rawName, pid } of listed) {
      const imageName = normalizeImageName(rawName);
      if (!wanted.has(imageName)) continue;
      // A list that gives one id to two programs contradicts itself and counts as unreadable. The
      // same pair listed twice is merged.
      if (!isProcessId(pid) || (running.get(pid) ?? imageName) !== imageName) return undefined;
      running.set(pid, imageName);
    }
    if (running.size > MAX_RELEVANT_PROCESS_COUNT) return undefined;

    // Looks at the records anew on each call, so that the call after a successful read includes
    // the new starts.
    const getKnown = () =>
      [...running].flatMap(([pid, imageName]) => {
        const known = startsByPid.get(pid);
        return known?.imageName === imageName ? [known] : [];
      });
    // One known process is enough for a program. If Chrome runs as 10 and later also as 20, then
    // 20 is neither read nor returned until 10 has ended.
    const knownNames = new Set(getKnown().map(({ imageName }) => imageName));
    const unread = [...running].filter(([, imageName]) => !knownNames.has(imageName));
    if (unread.length === 0) return getKnown();

    // During the pause after a failure this is undefined without PowerShell being started, and the
    // code below falls back to the list.
    const starts = Date.now() < retryStartsAt ? undefined : await readStarts(unread.map(([pid]) => pid));
    if (starts) {
      // Removes records left from other programs that had these ids. A process that ended before
      // its start was read then has no record, and is missing from the result.
      for (const [pid] of unread) startsByPid.delete(pid);
      for (const start of starts) {
        // The id may have passed to another program between the listing and the read.
        if (running.get(start.pid) === start.imageName) startsByPid.set(start.pid, start);
      }
      return getKnown();
    }
    // False during the pause, so that neither the warning nor the pause is renewed by each poll.
    if (Date.now() >= retryStartsAt) {
      logger.warn("Process start times are unreadable; using the process list alone");
      retryStartsAt = Date.now() + PROCESS_START_QUERY_FAILURE_BACKOFF_MS;
    }
    // A start of 0 lies before any microphone session, so the comparison in microphoneOwners.ts
    // accepts these processes as owners.
    return [...getKnown(), ...unread.map(([pid, imageName]) => ({ imageName, pid, startedAtMs: 0 }))];
  };
}

const queryWindowsLiveProcessesWithTools = createWindowsProcessLivenessProbe({
  listProcesses: () =>
    runWindowsSystemTool("tasklist.exe", ["/fo", "csv", "/nh"], PROCESS_QUERY_LIMITS)
      .then(parseWindowsProcessIdentities)
      .catch((error) => {
        logger.debug("Process-list query failed", errorLogFields(error));
        return undefined;
      }),
  readProcessStarts: (pids) =>
    runWindowsSystemTool(
      "powershell.exe",
      ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", buildWindowsProcessStartCommand(pids)],
      PROCESS_QUERY_LIMITS,
    )
      .then(parseWindowsProcessStartObservations)
      .catch((error) => {
        logger.debug("Process-start query failed", errorLogFields(error));
        return undefined;
      }),
});

/** Asks the Windows helper, which is fast, or else the system's own tools. */
export const queryWindowsLiveProcesses: LiveProcessQuery = async (imageNames) => {
  if (imageNames.size === 0) return [];
  // Names that are empty or too long for Windows are not passed on, as no process could match
  // them.
  const answer = await runWindowsHelper(["process-starts", ...[...imageNames].filter(isImageName)]);
  const processes = answer && parseWindowsHelperProcessStarts(answer, imageNames);
  // An empty array from the helper is a valid answer and does not lead to the slower tools.
  return processes ?? queryWindowsLiveProcessesWithTools(imageNames);
};
