import type { WebContents } from "electron";

/* A page draws its left boundary only where the side bar's rail is beside it. */

const WORKSPACE_RAIL_CHANNEL = "workspace:rail-beside";

const lastSent = new WeakMap<WebContents, boolean>();

export function setWorkspaceRailBeside(contents: WebContents, isRailBeside: boolean): void {
  if (lastSent.get(contents) === isRailBeside) return;
  lastSent.set(contents, isRailBeside);
  resendWorkspaceRailBeside(contents);
}

/** A new document knows only what was true when its view was created. */
export function resendWorkspaceRailBeside(contents: WebContents): void {
  const isRailBeside = lastSent.get(contents);
  if (isRailBeside !== undefined && !contents.isDestroyed()) {
    contents.send(WORKSPACE_RAIL_CHANNEL, isRailBeside);
  }
}
