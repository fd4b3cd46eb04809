/*
 * Holds the application's one-way change to ready, which other code can query, await or demand;
 * `becomeReady` makes it once and then emits the launch events.
 */
import { appEvents } from "./appEvents.ts";
import { emitSafely, emitVetoable } from "./shellEvents.ts";

let ready = false;
const readiness = Promise.withResolvers<void>();

export function isReady(): boolean {
  return ready;
}

export function whenReady(): Promise<void> {
  return readiness.promise;
}

export function becomeReady(): void {
  if (ready) return;
  // Set first, so listeners of the events below already see the application as ready.
  ready = true;
  readiness.resolve();
  emitSafely(appEvents, "will-finish-launching");
  emitVetoable(appEvents, "ready", {});
}

export function requireNotReady(member: string): void {
  if (ready) throw new Error(`${member} can only be called before app is ready`);
}

export function requireReady(member: string): void {
  if (!ready) throw new Error(`${member} cannot be used before app is ready`);
}
