import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { RunSettings } from "../../runtime/automation/run.ts";
import type { RuntimeSettings } from "../../runtime/settings.ts";
import { installAppImage, writeUpdateClientSettings } from "../../service/updates/installation.ts";
import type { UpdateFeed } from "../../service/updates/updateFeed.ts";
import { REPOSITORY } from "../repository.ts";

const NEXT_VERSION = "9.0.0";

/** Marks that the new version was started. The padding makes its download last ten seconds. */
const APP_IMAGE = `#!/bin/sh\ntouch "$0.started"\n#${" ".repeat(200)}\n`;

interface PackagedRun {
  readonly settings: Partial<RunSettings>;
  readonly environment: Readonly<Record<string, string>>;
  /** Returns true if the application was updated and has to be started as the new version. */
  finishUpdate(): boolean;
}

/**
 * Lets `npm start -- --packaged` run the build in `appPath` as if it were installed on this platform, and offers
 * it an update. `folder` takes the place of the user's home folder.
 */
export function preparePackagedRun(
  folder: string,
  appPath: string,
  platform: RuntimeSettings["platform"]["name"],
  updates: UpdateFeed,
): PackagedRun {
  // The build pins the key that it finds here.
  process.env.ZORBEL_LINUX_UPDATE_PUBLIC_KEY = updates.publicKey;
  updates.publish({ version: NEXT_VERSION, content: APP_IMAGE, isSlow: true });
  const resourcesPath = path.join(folder, "resources");
  mkdirSync(resourcesPath, { recursive: true });
  writeUpdateClientSettings(resourcesPath);
  cpSync(path.join(REPOSITORY, "images/tray", platform), path.join(resourcesPath, "tray"), {
    recursive: true,
  });
  cpSync(path.join(REPOSITORY, "images/icon.ico"), path.join(resourcesPath, "icon.ico"));
  const appImage = installAppImage(folder, APP_IMAGE);
  const startMarker = `${appImage.file}.started`;
  // Stands for the program that starts the Windows installer, which cannot run here.
  const elevate = `#!/bin/sh\ncase "$*" in *--force-run*) : > "${startMarker}" ;; esac\n`;
  writeFileSync(path.join(resourcesPath, "elevate.exe"), elevate, { mode: 0o755 });
  return {
    settings: {
      packaged: true,
      resourcesPath,
      prepare: [
        ["updates", "setOutcome", "update-downloaded"],
        ...(platform === "linux" ? appImage.prepare : []),
      ],
    },
    environment: { HOME: folder, XDG_CONFIG_HOME: "", ...(platform === "linux" && appImage.environment) },
    finishUpdate() {
      if (!existsSync(startMarker)) return false;
      rmSync(startMarker);
      const file = path.join(appPath, "package.json");
      const manifest = JSON.parse(readFileSync(file, "utf8"));
      writeFileSync(file, JSON.stringify({ ...manifest, version: NEXT_VERSION }));
      return true;
    },
  };
}
