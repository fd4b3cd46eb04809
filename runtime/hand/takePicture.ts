import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

const command = fileURLToPath(new URL("picture.ts", import.meta.url));

/** Has the picture command write what a person sees: the window with this id or title, or the whole screen. */
export async function takePicture(
  address: string,
  file: string,
  window: string | number = "",
): Promise<void> {
  await promisify(execFile)(process.execPath, [
    command,
    "--address",
    address,
    "--out",
    file,
    "--window",
    `${window}`,
  ]);
}
