import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";

const command = fileURLToPath(new URL("picture.ts", import.meta.url));

/** Has the picture command write what a person sees: the window with this id or title, or the whole screen. */
export function takePicture(address: string, file: string, window: string | number = ""): Promise<void> {
  const parameters = [command, "--address", address, "--out", file, "--window", `${window}`];
  return new Promise((resolve, reject) => {
    execFile(process.execPath, parameters, (error, _output, errorOutput) => {
      if (error) reject(new Error(errorOutput.trim() || error.message));
      else resolve();
    });
  });
}
