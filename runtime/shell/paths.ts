/*
 * Resolves the application's name and its named folders. A path set by the application comes
 * first, then a default, and defaults are built by calling `getPath` again. Overriding one folder
 * therefore moves those below it: a new `appData` also shifts `userData`, `sessionData` and
 * `crashDumps`, unless they were set themselves. The default `userData` reads the name at each
 * call, so a later `setName` changes that folder too.
 */
import { mkdirSync, readFileSync, statSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import { runSettings } from "../settings.ts";

interface PackageInformation {
  readonly name?: string;
  readonly productName?: string;
  readonly version?: string;
  readonly main?: string;
  readonly desktopName?: string;
}

let packageInformation: PackageInformation | undefined;
let givenName: string | undefined;
const givenPaths = new Map<string, string>();

export function readPackageInformation(): PackageInformation {
  if (packageInformation) return packageInformation;
  try {
    packageInformation = JSON.parse(readFileSync(join(runSettings().appPath, "package.json"), "utf8"));
  } catch {
    // A missing or unreadable file is remembered as empty, so it is not read again and the name
    // falls back to "Electron" unless one is set.
    packageInformation = {};
  }
  return packageInformation!;
}

export function getName(): string {
  const { productName, name } = readPackageInformation();
  return givenName ?? productName ?? name ?? "Electron";
}

export function setName(name: string): void {
  givenName = name;
}

const homeFolders: Readonly<Record<string, string>> = {
  desktop: "Desktop",
  documents: "Documents",
  downloads: "Downloads",
  music: "Music",
  pictures: "Pictures",
  videos: "Videos",
};

export function getPath(name: string): string {
  return givenPaths.get(name) ?? defaultPath(name);
}

function defaultPath(name: string): string {
  const folder = homeFolders[name];
  if (folder !== undefined) return join(getPath("home"), folder);
  switch (name) {
    case "home":
      return homedir();
    case "appData":
      return runSettings().appData;
    case "userData":
      return join(getPath("appData"), getName());
    case "sessionData":
      return getPath("userData");
    case "temp":
      return tmpdir();
    case "exe":
    case "module":
      return process.execPath;
    case "assets":
      return dirname(process.execPath);
    case "logs":
      // Merely asking for the default creates the folder.
      return createLogFolder();
    case "crashDumps":
      return join(getPath("userData"), "Crashpad");
    default:
      throw new Error(`Failed to get '${name}' path`);
  }
}

function createLogFolder(): string {
  const folder =
    process.platform === "darwin"
      ? join(getPath("home"), "Library", "Logs", getName())
      : join(getPath("userData"), "logs");
  mkdirSync(folder, { recursive: true });
  return folder;
}

export function setPath(name: string, path: string): void {
  if (!isAbsolute(path)) throw new Error("Path must be absolute");
  // Called for its error on an unknown name; the result is not needed.
  defaultPath(name);
  // With this option a missing path gives `undefined` instead of an exception, so the error below
  // can name it.
  if (!statSync(path, { throwIfNoEntry: false }))
    throw new Error(`Failed to set path: '${path}' does not exist`);
  givenPaths.set(name, path);
}

/** The engine makes this folder on its way up, the single-instance lock when it is asked for. */
export function createUserDataFolder(): string {
  const folder = getPath("userData");
  // The mode applies to folders created here; an existing one keeps its permissions.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}
