import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";

const command = fileURLToPath(new URL("captureScreen.ts", import.meta.url));

/** Saves a PNG screenshot of the window with this id or title, or of the whole screen. */
export function takePicture(
  address: string,
  file: string,
  window: string | number = "",
  signal?: AbortSignal,
): Promise<void> {
  const parameters = [command, `${address}?picture=${encodeURIComponent(window)}`, file];
  return new Promise((resolve, reject) => {
    execFile(process.execPath, parameters, { signal }, (error, _output, errorOutput) => {
      if (error) reject(new Error(errorOutput.trim() || error.message));
      else resolve();
    });
  });
}
