import { spawnSync } from "node:child_process";
import { findChromium, findOnPath } from "../runtime/engine/findChromium.ts";

function runAptGet(...args) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  return spawnSync("apt-get", ["--yes", ...args], { env, encoding: "utf8" });
}

function installFromDebian() {
  console.log("Installing Chromium, in which Zorbel's windows are shown without Electron ...");
  // Without fresh lists apt-get looks for versions that are gone; a failure shows in the installation itself.
  runAptGet("update");
  const { status, stderr } = runAptGet("install", "--no-install-recommends", "chromium");
  if (status !== 0) console.error(stderr);
}

/** Why the stand-in runtime can't show windows here; undefined when it can. Installs Chromium where that needs nobody's leave. */
export function ensureChromium() {
  if (findChromium()) return undefined;
  const mayInstall = process.getuid?.() === 0 && findOnPath(["apt-get"]);
  if (mayInstall) installFromDebian();
  if (findChromium()) return undefined;
  return "Chromium is missing: install it (on Debian and Ubuntu: sudo apt-get install chromium) so that it is on PATH, and try again.";
}
