import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RuntimeSettings } from "../../runtime/settings.ts";

export interface AppImage {
  /** The file that an update replaces and then starts. */
  readonly file: string;
  /** With these, the stand-in runs the application as if it had been started from the file. */
  readonly environment: Readonly<Record<string, string>>;
  readonly prepare: RuntimeSettings["prepare"];
}

/** Writes the file that electron-builder adds to the resources folder for the update client. */
export function writeUpdateClientSettings(resourcesPath: string): void {
  writeFileSync(join(resourcesPath, "app-update.yml"), "updaterCacheDirName: zorbel-updater\n");
}

/** Creates an AppImage that is a shell script, and the folder in which it would be mounted. */
export function installAppImage(folder: string, script: string): AppImage {
  const [file, mount] = [join(folder, "apps/Zorbel.AppImage"), join(folder, ".mount_Zorbel")];
  for (const parent of [join(folder, "apps"), mount]) mkdirSync(parent, { recursive: true });
  const executable = join(mount, "zorbel");
  writeFileSync(file, script, { mode: 0o750 });
  writeFileSync(executable, "");
  return {
    file,
    environment: { APPIMAGE: file, APPDIR: mount, XDG_CACHE_HOME: join(folder, "cache") },
    prepare: [["system", "setExecutablePath", executable]],
  };
}
