import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import {
  claimTerminalAction,
  isQuitPreparationRegistered,
  prepareAppForQuit,
  releaseTerminalAction,
} from "./terminalAction.ts";

const logger = createLogger("main");

let relaunchInFlight: Promise<boolean> | undefined;

/**
 * Ends this process and starts the next with the same arguments; one next, however many ask for it. False when this
 * process goes on instead.
 */
export function relaunchApp(): Promise<boolean> {
  relaunchInFlight ??= relaunch().finally(() => {
    relaunchInFlight = undefined;
  });
  return relaunchInFlight;
}

async function relaunch(): Promise<boolean> {
  if (!claimTerminalAction("relaunch")) {
    logger.warn("Ignoring relaunch because another terminal action owns shutdown");
    return false;
  }
  const isShutDownFirst = isQuitPreparationRegistered();
  try {
    if (isShutDownFirst) await prepareAppForQuit();
    await startSuccessor(process.argv.slice(1));
  } catch (error) {
    logger.error("Relaunch failed:", error);
    if (!isShutDownFirst) {
      releaseTerminalAction("relaunch");
      return false;
    }
    // Without its window, this process is of no use to anybody.
    app.exit(1);
    return true;
  }
  app.exit(0);
  return true;
}

async function startSuccessor(args: string[]): Promise<void> {
  const appImage = findAppImage();
  if (!appImage) {
    app.relaunch({ args });
    return;
  }
  const successor = spawn(appImage, args, { detached: true, stdio: "ignore" });
  await once(successor, "spawn");
  successor.unref();
  // It will ask for it long before this process has ended.
  app.releaseSingleInstanceLock();
}

/**
 * The AppImage that this process runs from. Its contents can be reached only as long as it runs: the platform, which
 * starts the same program again afterwards, would find nothing there.
 */
function findAppImage(): string | undefined {
  const { APPIMAGE, APPDIR } = process.env;
  if (process.platform !== "linux" || !app.isPackaged || !APPIMAGE || !APPDIR) return undefined;
  // Whatever an AppImage starts inherits its variables, a Zorbel that was installed otherwise included.
  const way = path.relative(fs.realpathSync(APPDIR), fs.realpathSync(process.execPath));
  return way.startsWith("..") ? undefined : APPIMAGE;
}
