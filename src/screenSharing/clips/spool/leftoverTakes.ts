/*
 * Turns the clips left in the spool into headers that match their videos. A scan takes the ids one
 * by one, deletes a clip without video, reads or rebuilds the header, and corrects its size and
 * duration. The corrections reach only the caller, while a rebuilt header is also written to disk.
 */
import { createLogger } from "../../../logging/logger.shared.ts";
import { currentServerAtom } from "../../../state/settings/currentView.shared.ts";
import { desktopStore, getState } from "../../../store/store.shared.ts";
import { deleteTake, listTakeIds, readHeader, readVideoSize, writeHeader } from "./takeFiles.ts";
import { matchHeaderToVideo, type TakeHeader } from "./takeHeader.ts";

const logger = createLogger("screenSharing/clipSpool");

/**
 * Returns the clips on disk that can be recovered, without those that `isExcluded`. Deletes those without
 * content.
 */
export async function listLeftoverTakes(isExcluded: (takeId: string) => boolean): Promise<TakeHeader[]> {
  const headers: TakeHeader[] = [];
  for (const takeId of await listTakeIds()) {
    // Comes before any file is touched: a clip being recorded starts with an empty video, which
    // would be deleted below as one without content.
    if (isExcluded(takeId)) continue;
    try {
      const header = await inspectTake(takeId);
      if (header) headers.push(header);
    } catch (error) {
      logger.warn("Could not inspect a leftover clip; retaining it for recovery", error);
    }
  }
  return headers;
}

async function inspectTake(takeId: string): Promise<TakeHeader | undefined> {
  const videoSize = await readVideoSize(takeId);
  if (videoSize === 0) {
    await deleteTake(takeId);
    return undefined;
  }
  const header = (await readHeader(takeId)) ?? (await repairHeader(takeId, videoSize));
  // A header for 4,000,000 bytes and 8000 ms beside a video of 5,000,000 bytes comes back with
  // 10,000 ms.
  return header && matchHeaderToVideo(header, videoSize);
}

/** Assigns a clip without a valid header to the workspace that the user sees. */
async function repairHeader(takeId: string, byteLength: number): Promise<TakeHeader | undefined> {
  const server = desktopStore.get(currentServerAtom) ?? getState().servers[0];
  // Without any workspace the clip is left out, but its files stay for a later scan.
  if (!server) return undefined;
  const header: TakeHeader = {
    version: 1,
    takeId,
    serverUrl: server.url,
    accountUserHash: server.accountUserHash,
    mimeType: "video/webm",
    durationMs: 0,
    source: "screen",
    chunkCount: 1,
    byteLength,
    updatedAt: Date.now(),
  };
  // Once saved, the choice holds for later scans, even if the user has switched to another
  // workspace by then.
  await writeHeader(header);
  return header;
}
