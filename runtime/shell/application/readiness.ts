import type { NotificationResponse } from "electron";
import { emitSafely, emitVetoable } from "../shellEvents.ts";
import { appEvents } from "./appEvents.ts";

let ready = false;
let isLooping = false;
const readiness = Promise.withResolvers<void>();
let launchInfo: object = {};

export function isReady(): boolean {
  return ready;
}

/** On Linux and Windows, 'ready' and the code straight after it run before the message loop starts. */
export function isMessageLoopRunning(): boolean {
  return ready && (isLooping || process.platform === "darwin");
}

export function whenReady(): Promise<void> {
  return readiness.promise;
}

/** Sets what 'ready' tells about the macOS notification that opened the application. */
export function setLaunchInfo(info: Partial<NotificationResponse>): void {
  launchInfo = info;
}

export function becomeReady(): void {
  if (ready) return;
  ready = true;
  const startLoop = () => {
    isLooping = true;
  };
  setImmediate(startLoop);
  // On a busy machine, the application's timers can be due before the next `setImmediate`.
  setTimeout(startLoop, 0);
  readiness.resolve();
  emitSafely(appEvents, "will-finish-launching");
  emitVetoable(appEvents, "ready", launchInfo);
}

export function requireNotReady(member: string): void {
  if (ready) throw new Error(`${member} can only be called before app is ready`);
}

export function requireReady(member: string): void {
  if (!ready) throw new Error(`${member} cannot be used before app is ready`);
}
