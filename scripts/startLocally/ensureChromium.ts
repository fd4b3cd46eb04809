import { spawnSync } from "node:child_process";
import { findChromium, findOnPath } from "../../runtime/engine/browser/findChromium.ts";

const INSTALL_ADVICE: Partial<Record<string, string>> = {
  darwin: "install Chrome, Chromium or Edge into Applications (brew install --cask google-chrome)",
  win32: "install Chrome or Edge (winget install Google.Chrome)",
};
const LINUX_ADVICE = "install it so that it is on PATH (on Debian: sudo apt-get install chromium)";

function runAptGet(...args: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  return spawnSync("apt-get", ["--yes", ...args], { env, encoding: "utf8" });
}

function installFromDebian(): void {
  console.log("Installing Chromium, which the stand-in for Electron needs ...");
  // Stale package lists name versions that no longer exist. If the update fails, the install reports it.
  runAptGet("update");
  const { status, stderr } = runAptGet("install", "--no-install-recommends", "chromium");
  if (status !== 0) console.error(stderr);
}

/** Installs a missing Chromium when root can use apt-get. Returns an error message if it is still missing. */
export function ensureChromium(): string | undefined {
  if (findChromium()) return undefined;
  const mayInstall = process.getuid?.() === 0 && findOnPath(["apt-get"]);
  if (mayInstall) installFromDebian();
  if (findChromium()) return undefined;
  return `Chromium is missing: ${INSTALL_ADVICE[process.platform] ?? LINUX_ADVICE}, or set ZORBEL_CHROMIUM to its path.`;
}
