import { isRecord } from "../lang/values.shared.ts";
import type { DesktopAction } from "./actions.shared.ts";

export function isFSA(value: unknown): value is DesktopAction {
  return isRecord(value) && typeof value.type === "string";
}

function hasMeta(
  action: DesktopAction,
): action is DesktopAction & { meta: NonNullable<DesktopAction["meta"]> } {
  return typeof action.meta === "object" && action.meta !== null;
}

export function isResponse(action: DesktopAction): boolean {
  return hasMeta(action) && action.meta.response === true;
}

export function isLocallyScoped(action: DesktopAction): boolean {
  return action.ipcMeta?.scope === "local";
}

export function isSingleScoped(action: DesktopAction): boolean {
  const { scope, webContentsId } = action.ipcMeta ?? {};
  return scope === "single" && typeof webContentsId === "number" && webContentsId !== 0;
}

export function isErrored(action: DesktopAction): boolean {
  return action.error === true && action.payload instanceof Error;
}

/** Also true if `payload` is present but `undefined`. */
export function hasPayload(action: DesktopAction): boolean {
  return "payload" in action;
}

export function isResponseTo(id: string, ...types: readonly string[]): (action: DesktopAction) => boolean {
  return (action) => isResponse(action) && types.includes(action.type) && action.meta?.id === id;
}
