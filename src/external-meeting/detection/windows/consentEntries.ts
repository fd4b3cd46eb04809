import path from "node:path";
import * as z from "zod/mini";
import { MS_PER_DAY, MS_PER_HOUR } from "../../../lang/time.shared.ts";

/*
 * For each application that has used the microphone, Windows keeps a registry key with the start and the end of
 * its last use, in ticks of 100 ns since 1601. The end is 0 while the application is recording.
 */

const FILETIME_TICKS_PER_MS = 10_000n;
const WINDOWS_FILETIME_UNIX_EPOCH_MS = 11_644_473_600_000n;
/** An application that crashed leaves its use open. */
const MAX_OPEN_MICROPHONE_SESSION_AGE_MS = MS_PER_DAY;
/** How far the clock may have been set back since the use began. */
const MAX_CLOCK_CORRECTION_MS = MS_PER_HOUR;

/** An application that is recording, or seems to be. */
export interface ActiveConsentEntry {
  /** The registry key, which begins with "HKEY_". */
  readonly keyPath: string;
  readonly startedAtMs: number;
}

function toActiveConsentEntries(
  keyPath: string,
  start: bigint | undefined,
  stop: bigint | undefined,
  now: number,
): ActiveConsentEntry[] {
  if (!start || stop !== 0n) return [];
  const startedAtMs = Number(start / FILETIME_TICKS_PER_MS - WINDOWS_FILETIME_UNIX_EPOCH_MS);
  const age = now - startedAtMs;
  return age >= -MAX_CLOCK_CORRECTION_MS && age <= MAX_OPEN_MICROPHONE_SESSION_AGE_MS
    ? [{ keyPath, startedAtMs }]
    : [];
}

const REGISTRY_VALUE = /^\s+LastUsedTime(Start|Stop)\s+REG_QWORD\s+(\S+)\s*$/i;
const REGISTRY_NUMBER = /^(?:0x[0-9a-f]{1,16}|\d{1,20})$/i;

/** Parses what `reg.exe query … /s` prints. */
export function parseActiveWindowsMicrophoneConsentEntries(
  output: string,
  now: number,
): ActiveConsentEntry[] {
  const keys: { keyPath: string; start?: bigint; stop?: bigint }[] = [];
  for (const line of output.split(/\r?\n/)) {
    if (/^HKEY_/i.test(line)) keys.push({ keyPath: line.trim() });
    const [, name, number = ""] = REGISTRY_VALUE.exec(line) ?? [];
    const key = keys.at(-1);
    if (key && name && REGISTRY_NUMBER.test(number)) {
      key[name.toLowerCase() as "start" | "stop"] = BigInt(number);
    }
  }
  return keys.flatMap(({ keyPath, start, stop }) => toActiveConsentEntries(keyPath, start, stop, now));
}

const helperConsentAnswer = z.object({
  hives: z
    .array(
      z.object({
        state: z.enum(["ok", "absent"]),
        entries: z.array(
          z.object({
            keyPath: z.string().check(z.startsWith("HKEY_")),
            start: z.unknown(),
            stop: z.unknown(),
          }),
        ),
      }),
    )
    .check(z.length(2)),
});

const toUnsignedInteger = (value: unknown) =>
  typeof value === "string" && /^\d{1,20}$/.test(value) ? BigInt(value) : undefined;

/** Returns undefined for a malformed answer. */
export function parseWindowsHelperConsentEntries(
  answer: unknown,
  now: number,
): ActiveConsentEntry[] | undefined {
  return helperConsentAnswer
    .safeParse(answer)
    .data?.hives.flatMap(({ entries }) =>
      entries.flatMap(({ keyPath, start, stop }) =>
        toActiveConsentEntries(keyPath, toUnsignedInteger(start), toUnsignedInteger(stop), now),
      ),
    );
}

/** Names of the applications' programs, without ".exe". */
const EXECUTABLE_ALIASES: Readonly<Record<string, string>> = {
  arc: "Arc",
  atmgr: "Webex",
  brave: "Brave",
  chrome: "Chrome",
  chromium: "Chromium",
  ciscocollabhost: "Webex",
  discord: "Discord",
  discordcanary: "Discord",
  discordptb: "Discord",
  firefox: "Firefox",
  g2mcomm: "GoTo",
  g2mlauncher: "GoTo",
  g2mstart: "GoTo",
  goto: "GoTo",
  msedge: "Edge",
  "ms-teams": "Teams",
  msteams: "Teams",
  opera: "Opera",
  opera_gx: "Opera",
  ringcentral: "RingCentral",
  ringcentralmeetings: "RingCentral",
  skype: "Skype",
  slack: "Slack",
  teams: "Teams",
  vivaldi: "Vivaldi",
  webex: "Webex",
  webexhost: "Webex",
  zoom: "Zoom",
};

/** Names of packages from the Microsoft Store, without the publisher's hash. */
const PACKAGE_ALIASES: Readonly<Record<string, string>> = {
  "91750d7e.slack": "Slack",
  "microsoft.skypeapp": "Skype",
  "microsoft.teams": "Teams",
  microsoftteams: "Teams",
  "mozilla.firefox": "Firefox",
  msteams: "Teams",
  "zoomvideocommunications.zoom": "Zoom",
};

const lookUp = (aliases: Readonly<Record<string, string>>, name: string) =>
  Object.hasOwn(aliases, name) ? aliases[name] : undefined;

export interface ConsentEntryIdentity {
  readonly keyPath: string;
  /** Undefined unless it is a known meeting application. */
  readonly appName: string | undefined;
  /** Undefined for an application from the Microsoft Store. */
  readonly executablePath: string | undefined;
}

const getLeaf = (keyPath: string) => keyPath.slice(keyPath.lastIndexOf("\\") + 1);
const getFileName = (executablePath: string) => path.win32.basename(executablePath).toLowerCase();
const getPackageFamily = (keyPath: string) =>
  getLeaf(keyPath)
    .replace(/(?<=.)_[^_]*$/, "")
    .toLowerCase();

export function resolveWindowsMicrophoneConsentEntry(keyPath: string): ConsentEntryIdentity {
  if (!/\\NonPackaged\\/i.test(keyPath)) {
    const appName = lookUp(PACKAGE_ALIASES, getPackageFamily(keyPath));
    return { keyPath, appName, executablePath: undefined };
  }
  const executablePath = getLeaf(keyPath).replaceAll("#", "\\");
  const appName = lookUp(EXECUTABLE_ALIASES, getFileName(executablePath).replace(/\.exe$/, ""));
  return {
    keyPath,
    appName: appName === "Chrome" ? resolveChromeChannel(executablePath) : appName,
    executablePath,
  };
}

/** All channels of Chrome have the same file name. */
function resolveChromeChannel(executablePath: string): string {
  if (/\\chrome beta\\/i.test(executablePath)) return "Chrome Beta";
  return /\\chrome sxs\\/i.test(executablePath) ? "Chrome Canary" : "Chrome";
}

/** The name that electron-builder gives to a package for the Microsoft Store. */
const OWN_PACKAGE_FAMILY = "zorbel-desktop";
const OWN_EXECUTABLES = ["zorbel.exe", "zorbel-desktop.exe", "electron.exe"];

/** True if the entry is this application's own. */
export function isZorbelConsentEntry({ keyPath, executablePath }: ConsentEntryIdentity): boolean {
  if (executablePath === undefined) return getPackageFamily(keyPath) === OWN_PACKAGE_FAMILY;
  return [...OWN_EXECUTABLES, getFileName(process.execPath)].includes(getFileName(executablePath));
}

/** Returns the programs that an entry can belong to, or none if that is not known. */
export function getExpectedImageNames({ appName, executablePath }: ConsentEntryIdentity): string[] {
  if (executablePath !== undefined) return [getFileName(executablePath)];
  return Object.keys(EXECUTABLE_ALIASES)
    .filter((name) => EXECUTABLE_ALIASES[name] === appName)
    .map((name) => `${name}.exe`);
}
