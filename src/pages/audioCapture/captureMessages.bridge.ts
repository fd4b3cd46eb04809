/*
 * Passes statuses, errors, levels and expired logins to the main process, with a separate channel
 * for each kind. The sends are one-way, so a caller gets no reply and cannot wait for one.
 */
import { ipcRenderer } from "electron";
import type { CaptureSource, CaptureStatus } from "../../external-meeting/capture/audioCapture.shared.ts";

/** Messages to the window's `AudioCaptureWindow`. */
export const captureMessages = {
  sendStatus(...status: CaptureStatus): void {
    ipcRenderer.send("external-meeting/capture-status", ...status);
  },
  sendError(text: string): void {
    ipcRenderer.send("external-meeting/capture-error", text);
  },
  sendLevel(source: CaptureSource, level: number): void {
    ipcRenderer.send("external-meeting/audio-level", source, level);
  },
  sendAuthExpired(): void {
    ipcRenderer.send("external-meeting/auth-expired");
  },
};
