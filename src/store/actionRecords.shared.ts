/*
 * Tests that the action bus applies before it dispatches a page's message or forwards an action.
 */
import { isRecord } from "../lang/values.shared.ts";
import type { DesktopAction } from "./actions.shared.ts";

/**
 * Narrows on `type` alone; `payload` and `ipcMeta` remain unverified.
 */
export function isFSA(value: unknown): value is DesktopAction {
  return isRecord(value) && typeof value.type === "string";
}

export function isLocallyScoped(action: DesktopAction): boolean {
  return action.ipcMeta?.scope === "local";
}
