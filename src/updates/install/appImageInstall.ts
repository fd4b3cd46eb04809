import fs from "node:fs/promises";
import path from "node:path";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { fsyncParentDirectorySync } from "../../platform/files/durableFiles.ts";
import { assertPinnedAppImageSignature, type VerifiedAppImage } from "./appImageSignature.ts";

const logger = createLogger("updates/linuxAppImage");

const DEFAULT_APP_IMAGE_MODE = 0o755;

type InstallResult = { readonly installed: true } | { readonly installed: false; readonly reason: string };

/** Replaces the running AppImage by a rename, so it is always the old file or the new. Never rejects. */
export async function installAppImageAtomically(appImage: VerifiedAppImage): Promise<InstallResult> {
  const target = process.env.APPIMAGE ?? "";
  const refusal = await findRefusal(target, appImage.artifactPath);
  if (refusal) {
    logger.error("Refusing AppImage install", refusal);
    return { installed: false, reason: refusal };
  }
  let folder: string | undefined;
  try {
    // Beside the target, because a rename is atomic only within one file system.
    folder = await fs.mkdtemp(path.join(path.dirname(target), ".zorbel-update-"));
    const copy = path.join(folder, "Zorbel.AppImage");
    await copyDurably(appImage.artifactPath, copy, await readMode(target));
    // The download may have been changed since it was verified, and it is the copy that will run.
    await assertPinnedAppImageSignature({ ...appImage, artifactPath: copy });
    await fs.rename(copy, target);
    fsyncParentDirectorySync(target);
    logger.info("AppImage replaced atomically");
    return { installed: true };
  } catch (error) {
    logger.error("Atomic AppImage install failed; the running image remains usable", error);
    return { installed: false, reason: getErrorMessage(error) };
  } finally {
    if (folder) await fs.rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

async function findRefusal(target: string, artifactPath: string): Promise<string | undefined> {
  if (!path.isAbsolute(target)) return "APPIMAGE is not an absolute path";
  if (target.includes("\0")) return "APPIMAGE path is malformed";
  try {
    await fs.access(path.dirname(target), fs.constants.W_OK | fs.constants.X_OK);
  } catch (error) {
    return `AppImage directory is not writable: ${getErrorMessage(error)}`;
  }
  const artifact = await fs.stat(artifactPath).catch(() => undefined);
  return artifact?.isFile() && artifact.size > 0 ? undefined : "Downloaded AppImage is missing or empty";
}

function readMode(target: string): Promise<number> {
  return fs.stat(target).then(
    ({ mode }) => mode & 0o777,
    () => DEFAULT_APP_IMAGE_MODE,
  );
}

async function copyDurably(source: string, copy: string, mode: number): Promise<void> {
  await fs.copyFile(source, copy, fs.constants.COPYFILE_EXCL);
  // Opened before the mode is set, because a read-only mode would refuse it.
  const file = await fs.open(copy, "r+");
  try {
    await file.chmod(mode);
    await file.sync();
  } finally {
    await file.close();
  }
}
