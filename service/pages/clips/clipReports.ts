import type { ClipRecordingState } from "../desktopApi.ts";

/** The desktop application gives a clip up if it hears nothing of it for eight seconds. */
export const REPORT_INTERVAL_MS = 1000;

/** Tells the desktop application what becomes of a clip, so that it can show and control it. */
export type ReportClip = (state: ClipRecordingState | null) => void;

export const createReporter =
  (cameraOnly: boolean): ReportClip =>
  (state) =>
    void window.Zorbel?.setClipRecordingState?.(state && { ...state, cameraOnly });

/** Makes the desktop application ask before the page is left. */
export const reportUnsaved = (isUnsaved: boolean) => void window.Zorbel?.setClipUnsavedState?.(isUnsaved);

/** The commands that the desktop application's controls can give at the moment. */
export type ClipCommands = Partial<Record<"pause" | "resume" | "stop", () => void>>;

let commands: ClipCommands = {};

export function setClipCommands(next: ClipCommands): void {
  commands = next;
}

export const runClipCommand = (command: keyof ClipCommands) => commands[command]?.();
