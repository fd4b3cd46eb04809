import {
  chmod,
  type FileHandle,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  writeFile,
} from "node:fs/promises";
import { join } from "node:path";
import { app } from "electron";
import { freeDiskBytes } from "../../../platform/files/diskSpace.ts";
import { USER_ONLY_FILE_MODE } from "../../../platform/files/fileModes.ts";
import { ignoreMissing, readJsonValidated } from "../../../platform/files/optionalFiles.ts";
import { spoolHeaderSchema, type TakeHeader } from "./takeHeader.ts";

/* The files of a clip, or take: its video, its header, and a header that is being replaced. */

const SPOOL_DIR_MODE = 0o700;
const FILE_NAME_PATTERN = /^([A-Za-z0-9_-]{8,64})\.(json|json\.tmp|webm)$/;

const getFolder = () => join(app.getPath("userData"), "clip-spool");
const getVideoPath = (takeId: string) => join(getFolder(), `${takeId}.webm`);
const getHeaderPath = (takeId: string) => join(getFolder(), `${takeId}.json`);
const getTemporaryHeaderPath = (takeId: string) => `${getHeaderPath(takeId)}.tmp`;

export async function createSpoolFolder(): Promise<void> {
  const folder = getFolder();
  await mkdir(folder, { recursive: true, mode: SPOOL_DIR_MODE });
  // The folder may be older than this run.
  await chmod(folder, SPOOL_DIR_MODE).catch(() => {});
}

export function readFreeSpoolBytes(): Promise<number | undefined> {
  return freeDiskBytes(getFolder());
}

export function createVideo(takeId: string): Promise<FileHandle> {
  return open(getVideoPath(takeId), "w", USER_ONLY_FILE_MODE);
}

/** Passes the whole chunk to the OS at once, while `appendFile` writes it in small parts. */
export async function appendToVideo(video: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let offset = 0; offset < bytes.byteLength; ) {
    offset += (await video.write(bytes, offset)).bytesWritten;
  }
}

/** Returns 0 for a missing video. */
export async function readVideoSize(takeId: string): Promise<number> {
  return (await stat(getVideoPath(takeId)).catch(ignoreMissing))?.size ?? 0;
}

export function readVideo(takeId: string): Promise<Uint8Array<ArrayBuffer>> {
  return readFile(getVideoPath(takeId));
}

export async function writeHeader(header: TakeHeader): Promise<void> {
  const temporaryPath = getTemporaryHeaderPath(header.takeId);
  await writeFile(temporaryPath, JSON.stringify(header), { mode: USER_ONLY_FILE_MODE });
  await rename(temporaryPath, getHeaderPath(header.takeId));
}

/** Returns undefined if there is no valid header. Throws other read errors, which may be temporary. */
export async function readHeader(takeId: string): Promise<TakeHeader | undefined> {
  for (const path of [getHeaderPath(takeId), getTemporaryHeaderPath(takeId)]) {
    const header = await readJsonValidated(path, spoolHeaderSchema());
    if (header?.takeId === takeId) return header;
  }
  return undefined;
}

/** The video goes first: if it is left without its header, it passes for a clip of another workspace. */
export async function deleteTake(takeId: string): Promise<void> {
  for (const path of [getVideoPath(takeId), getHeaderPath(takeId), getTemporaryHeaderPath(takeId)]) {
    await rm(path, { force: true, maxRetries: 3, retryDelay: 100 });
  }
}

/** Returns the ids of all takes that have files, or an empty list if the folder cannot be read. */
export async function listTakeIds(): Promise<string[]> {
  const names = await readdir(getFolder()).catch(() => []);
  return [...new Set(names.flatMap((name) => FILE_NAME_PATTERN.exec(name)?.[1] ?? []))];
}
