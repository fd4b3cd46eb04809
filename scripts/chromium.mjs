import { spawnSync } from "node:child_process";
import { accessSync, constants } from "node:fs";
import path from "node:path";

/** What the stand-in looks for, too. */
const NAMES = ["chromium", "chromium-browser", "google-chrome", "chrome"];

const isExecutable = (file) => {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
};

function findOnPath(names) {
  const folders = (process.env.PATH ?? "").split(path.delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => path.join(folder, name))).find(isExecutable);
}

function installFromDebian() {
  console.log("Installing Chromium, in which Zorbel's windows are shown without Electron ...");
  const options = {
    stdio: ["ignore", "ignore", "inherit"],
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  };
  // Without fresh lists apt-get looks for versions that are gone; a failure shows in the installation itself.
  spawnSync("apt-get", ["update"], options);
  return (
    spawnSync("apt-get", ["install", "--yes", "--no-install-recommends", "chromium"], options).status === 0
  );
}

/** Why the stand-in runtime can't show windows here; undefined when it can. Installs Chromium where that needs nobody's leave. */
export function ensureChromium() {
  if (process.env.ZORBEL_CHROMIUM || findOnPath(NAMES)) return undefined;
  const mayInstall = process.getuid?.() === 0 && findOnPath(["apt-get"]);
  if (mayInstall && installFromDebian() && findOnPath(NAMES)) return undefined;
  return "Chromium is missing: install it (on Debian and Ubuntu: sudo apt-get install chromium) so that it is on PATH, and try again.";
}
