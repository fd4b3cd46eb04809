import type { WebContents } from "electron";
import type { IpcHandleOptions } from "../ipc/gate.ts";
import { getRootWindow } from "./rootWindow.ts";

export async function isRootWindowSender(sender: WebContents): Promise<boolean> {
  try {
    const window = await getRootWindow();
    return !window.isDestroyed() && window.webContents.id === sender.id;
  } catch {
    return false;
  }
}

export const rootWindowOnly: IpcHandleOptions = { isAllowedSender: isRootWindowSender, mainFrameOnly: true };
