import { statfs } from "node:fs/promises";

/** Returns the space that the user can still fill on the volume of `path`, or undefined if it is unknown. */
export async function freeDiskBytes(path: string): Promise<number | undefined> {
  const volume = await statfs(path).catch(() => undefined);
  return volume && volume.bavail * volume.bsize;
}
