/*
 * Finds the program to start as Chromium. A value in ZORBEL_CHROMIUM wins and is returned without
 * a check, so a wrong one shows only when it is spawned. Otherwise the first executable on PATH is
 * taken, then the first in the usual install places, and undefined means that none was found.
 */
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "chrome", "microsoft-edge"];
const MAC_APPLICATIONS = ["Google Chrome", "Chromium", "Microsoft Edge"];
const WINDOWS_PROGRAMS = [
  "Google/Chrome/Application/chrome.exe",
  "Chromium/Application/chrome.exe",
  "Microsoft/Edge/Application/msedge.exe",
];

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Returns the full path of the first of `names` that is an executable on PATH. */
export function findOnPath(names: readonly string[], path = process.env.PATH ?? ""): string | undefined {
  const folders = path.split(delimiter).filter(Boolean);
  // The order of names outranks the order of folders: with folders /a and /b, /b/chromium is tried
  // before /a/chromium-browser.
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isExecutable);
}

/** Lists the usual places on macOS and Windows both, because `process.platform` may be simulated. */
function listInstallPlaces(environment: NodeJS.ProcessEnv): string[] {
  const { HOME, LOCALAPPDATA, ProgramFiles, "ProgramFiles(x86)": programFiles32 } = environment;
  // Skips folders whose variable is unset or empty, since `join` throws on undefined.
  const within = (folders: (string | undefined)[], file: string) =>
    folders.flatMap((folder) => (folder ? join(folder, file) : []));
  return [
    ...MAC_APPLICATIONS.flatMap((name) =>
      within(["/", HOME], `Applications/${name}.app/Contents/MacOS/${name}`),
    ),
    ...WINDOWS_PROGRAMS.flatMap((file) => within([ProgramFiles, programFiles32, LOCALAPPDATA], file)),
  ];
}

export function findChromium(environment = process.env): string | undefined {
  const { ZORBEL_CHROMIUM, PATH } = environment;
  // An empty ZORBEL_CHROMIUM counts as unset. An environment without PATH falls back to the
  // process's own, through the default parameter.
  return ZORBEL_CHROMIUM || findOnPath(NAMES, PATH) || listInstallPlaces(environment).find(isExecutable);
}
