import fs from "node:fs";
import path from "node:path";
import { app } from "electron";

const LAUNCH_GATE_SWITCH = "zorbel-launch-gate";
const LAUNCH_GATE_ENVIRONMENT_KEY = "ZORBEL_LAUNCH_GATE";
const LAUNCH_GATE_MARKER = "zorbel-launch-gate-ready.json";

/**
 * Supports external checks of a Windows installation. If the launch gate was requested, writes a marker file
 * showing that this version completed start-up, then quits.
 */
export function completeLaunchGate(): void {
  const isAskedFor =
    app.commandLine.hasSwitch(LAUNCH_GATE_SWITCH) && process.env[LAUNCH_GATE_ENVIRONMENT_KEY] === "1";
  if (process.platform !== "win32" || !app.isPackaged || !isAskedFor) return;
  const marker = path.join(app.getPath("userData"), LAUNCH_GATE_MARKER);
  fs.writeFileSync(marker, `${JSON.stringify({ version: app.getVersion() })}\n`);
  app.quit();
}
