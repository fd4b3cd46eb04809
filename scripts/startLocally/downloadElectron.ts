import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

const STALL_LIMIT_MS = 30_000;

function measure(folder: string): number {
  try {
    const names = readdirSync(folder, { recursive: true, encoding: "utf8" });
    return names.reduce((bytes, name) => bytes + statSync(path.join(folder, name)).size, 0);
  } catch {
    // The folder does not exist yet, or the installer has just moved a file.
    return 0;
  }
}

/**
 * Runs the installer of the "electron" package. Resolves to the reason if it fails or stops making progress.
 * The installer reports no progress of its own, so this watches the folders that it downloads and unpacks to.
 */
export async function downloadElectron(
  packageFolder: string,
  { stallLimitMs = STALL_LIMIT_MS, report = console.log } = {},
): Promise<string | undefined> {
  const staging = mkdtempSync(path.join(tmpdir(), "zorbel-electron-"));
  const installer = spawn(process.execPath, [path.join(packageFolder, "install.js")], {
    env: { ...process.env, TMPDIR: staging, TEMP: staging, TMP: staging },
    stdio: ["ignore", "ignore", "pipe"],
  });
  let errors = "";
  installer.stderr.setEncoding("utf8").on("data", (text) => (errors += text));

  let hasStalled = false;
  const stall = setTimeout(() => (hasStalled = installer.kill()), stallLimitMs);
  let before = 0;
  const watch = setInterval(() => {
    const bytes = measure(staging) + measure(path.join(packageFolder, "dist"));
    if (bytes === before) return;
    before = bytes;
    stall.refresh();
    report(`  ${(bytes / 1_000_000).toFixed(1)} MB`);
  }, stallLimitMs / 10);

  const [code] = await once(installer, "close");
  clearTimeout(stall);
  clearInterval(watch);
  rmSync(staging, { recursive: true, force: true, maxRetries: 5 });
  if (hasStalled) return `its download made no progress for ${stallLimitMs / 1000} seconds`;
  return code === 0 ? undefined : `its download failed (${errors.trim().split("\n")[0]})`;
}
