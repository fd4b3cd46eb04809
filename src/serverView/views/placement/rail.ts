import type { WebContents } from "electron";
import { WORKSPACE_RAIL_CHANNEL } from "../../../ipc/boundaryMessages.shared.ts";

/* A hosted page draws its left border only when the side bar's rail is next to it. */

const lastSent = new WeakMap<WebContents, boolean>();

export function setWorkspaceRailBeside(contents: WebContents, isRailBeside: boolean): void {
  if (lastSent.get(contents) === isRailBeside) return;
  lastSent.set(contents, isRailBeside);
  resendWorkspaceRailBeside(contents);
}

/** Needed for each new document, which starts with the value from when the view was created. */
export function resendWorkspaceRailBeside(contents: WebContents): void {
  const isRailBeside = lastSent.get(contents);
  if (isRailBeside !== undefined && !contents.isDestroyed()) {
    contents.send(WORKSPACE_RAIL_CHANNEL, isRailBeside);
  }
}
