/*
 * Resolves the application's name and its standard folders. A lookup takes an override first and
 * otherwise computes the default at that moment. Defaults build on each other through `getPath`,
 * so overriding `home` or `userData` also moves the folders derived from it. The name comes from
 * package.json unless `setName` replaced it, and it is part of the default `userData` path.
 */
import { mkdirSync, readFileSync, statSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import { runSettings } from "../../settings.ts";

interface PackageInformation {
  readonly name?: string;
  readonly productName?: string;
  readonly version?: string;
  readonly main?: string;
  readonly type?: string;
  readonly desktopName?: string;
}

let packageInformation: PackageInformation | undefined;
let nameOverride: string | undefined;
const pathOverrides = new Map<string, string>();

export function readPackageInformation(): PackageInformation {
  // The first result is kept for the life of the process, so later edits to package.json go
  // unnoticed.
  if (packageInformation) return packageInformation;
  try {
    packageInformation = JSON.parse(readFileSync(join(runSettings().appPath, "package.json"), "utf8"));
  } catch {
    // A missing or malformed package.json counts as an empty one, and the callers' fallbacks
    // apply.
    packageInformation = {};
  }
  return packageInformation!;
}

export function getName(): string {
  const { productName, name } = readPackageInformation();
  return nameOverride ?? productName ?? name ?? "Electron";
}

export function setName(name: string): void {
  nameOverride = name;
}

const inHome = (folder: string) => () => join(getPath("home"), folder);

const DEFAULT_PATHS: Readonly<Record<string, () => string>> = {
  home: homedir,
  desktop: inHome("Desktop"),
  documents: inHome("Documents"),
  downloads: inHome("Downloads"),
  music: inHome("Music"),
  pictures: inHome("Pictures"),
  videos: inHome("Videos"),
  appData: () => runSettings().appData,
  // With `appData` at /data and the name Notes this gives /data/Notes, and `crashDumps` gives
  // /data/Notes/Crashpad.
  userData: () => join(getPath("appData"), getName()),
  sessionData: () => getPath("userData"),
  crashDumps: () => join(getPath("userData"), "Crashpad"),
  logs: createLogFolder,
  temp: tmpdir,
  exe: () => process.execPath,
  module: () => process.execPath,
  assets: () => dirname(process.execPath),
};

function findDefault(name: string): () => string {
  const find = DEFAULT_PATHS[name];
  if (!find) throw new Error(`Failed to get '${name}' path`);
  return find;
}

export function getPath(name: string): string {
  return pathOverrides.get(name) ?? findDefault(name)();
}

function createLogFolder(): string {
  const folder =
    process.platform === "darwin"
      ? join(getPath("home"), "Library", "Logs", getName())
      : join(getPath("userData"), "logs");
  // Merely asking for the default `logs` path creates the folder.
  mkdirSync(folder, { recursive: true });
  return folder;
}

export function setPath(name: string, path: string): void {
  if (!isAbsolute(path)) throw new Error("Path must be absolute");
  // Called only for its exception, so that an unknown name is never stored.
  findDefault(name);
  if (!statSync(path, { throwIfNoEntry: false }))
    throw new Error(`Failed to set path: '${path}' does not exist`);
  pathOverrides.set(name, path);
}

/** Called just before 'ready', or earlier by `requestSingleInstanceLock`. */
export function createUserDataFolder(): string {
  const folder = getPath("userData");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}
