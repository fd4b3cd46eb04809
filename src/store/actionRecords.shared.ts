import { isRecord } from "../lang/values.shared.ts";
import type { DesktopAction } from "./actions.shared.ts";

export function isFSA(value: unknown): value is DesktopAction {
  return isRecord(value) && typeof value.type === "string";
}

export function isLocallyScoped(action: DesktopAction): boolean {
  return action.ipcMeta?.scope === "local";
}

export function isSingleScoped(action: DesktopAction): boolean {
  const { scope, webContentsId } = action.ipcMeta ?? {};
  return scope === "single" && typeof webContentsId === "number" && webContentsId !== 0;
}
