import { lstat } from "node:fs/promises";
import path from "node:path";
import { createLogger } from "../../logging/logger.shared.ts";
import { packagedBuildInformation, packageJsonInformation } from "../packageInformation.ts";
import { isWindowsManagedFileTrusted } from "./managedFileTrust.ts";

const logger = createLogger("servers/main");

const MANAGED_SERVERS_FILE_NAME = "servers.json";

/**
 * Finds the file with which an administrator gives workspaces to all users of this machine. Resolves to undefined if it
 * is missing or untrusted. On Windows, checking an existing file can take seconds.
 */
export async function findManagedServersFile(): Promise<string | undefined> {
  const file = getManagedServersFilePath();
  if (!file || !(await lstat(file).catch(() => undefined))) return undefined;
  // On Windows any user can create this folder. On other systems only an administrator can.
  if (process.platform === "win32" && !(await isWindowsManagedFileTrusted(file))) {
    logger.warn("Ignored a managed workspace configuration that a non-administrator can write", file);
    return undefined;
  }
  return file;
}

function getManagedServersFilePath(): string | undefined {
  const { productName } = packageJsonInformation;
  const { ProgramData } = process.env;
  switch (process.platform) {
    case "darwin":
      return path.join("/Library/Preferences", productName, MANAGED_SERVERS_FILE_NAME);
    case "win32":
      return ProgramData ? path.join(ProgramData, productName, MANAGED_SERVERS_FILE_NAME) : undefined;
    case "linux":
      return path.join("/etc", packagedBuildInformation.linuxExecutableName, MANAGED_SERVERS_FILE_NAME);
    default:
      return undefined;
  }
}
