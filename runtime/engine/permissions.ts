import type { Session as ElectronSession } from "electron";

export type PermissionRequestHandler = Parameters<ElectronSession["setPermissionRequestHandler"]>[0];
export type PermissionCheckHandler = Parameters<ElectronSession["setPermissionCheckHandler"]>[0];
export type DisplayMediaRequestHandler = Parameters<ElectronSession["setDisplayMediaRequestHandler"]>[0];

/** Who decides in a session on what its pages may do. Without a handler everything is granted, as in Electron. */
export interface PermissionHandlers {
  request: PermissionRequestHandler;
  check: PermissionCheckHandler;
  displayMedia: DisplayMediaRequestHandler;
}
