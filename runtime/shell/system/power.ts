/*
 * Simulates Electron's `powerMonitor` and `powerSaveBlocker` with state kept in this module.
 * `powerControls` plays the OS: it updates that state, emits events on the monitor and lists the
 * active blockers. Whether a shutdown reaches the application depends on when its listeners were
 * added, which a 'newListener' hook tracks.
 */
import { EventEmitter } from "node:events";
import type { PowerMonitor, PowerSaveBlocker } from "electron";
import { closeConnections } from "../../engine/network/netState.ts";
import { emitSafely, emitVetoable, withMembers } from "../shellEvents.ts";
import { unbuilt } from "../unbuilt.ts";

type IdleState = ReturnType<PowerMonitor["getSystemIdleState"]>;
type BlockerType = Parameters<PowerSaveBlocker["start"]>[0];

let idleState: IdleState | Error = "active";
let onBattery = false;

const monitorMembers = {
  getSystemIdleState(idleThreshold: number): IdleState {
    // The negated comparison also rejects NaN, which `idleThreshold <= 0` would let through. A
    // valid threshold has no further effect on the result.
    if (!(idleThreshold > 0)) throw new TypeError("Invalid idle threshold, must be greater than 0");
    if (idleState instanceof Error) throw idleState;
    return idleState;
  },
  isOnBatteryPower: () => onBattery,
  get onBatteryPower() {
    return onBattery;
  },
};

export const powerMonitor = withMembers(
  new EventEmitter(),
  monitorMembers,
  unbuilt("powerMonitor", ["getCurrentThermalState", "getSystemIdleTime"]),
) satisfies PowerMonitor;

/** Electron subscribes to the OS's shutdown notice only for listeners added after its very first one. */
let hasHadListener = false;
let isWatchingShutdown = false;
(powerMonitor as EventEmitter).on("newListener", (event) => {
  // On Linux, a 'shutdown' listener that is the first listener of all leaves this false. Adding
  // one for 'suspend' first and then one for 'shutdown' makes it true. It is not reset when
  // listeners are removed.
  if (event === "shutdown" && (hasHadListener || process.platform !== "linux")) isWatchingShutdown = true;
  hasHadListener = true;
});

const blockers = new Map<number, BlockerType>();
let lastBlocker = 0;

export const powerSaveBlocker: PowerSaveBlocker = {
  start(type) {
    // Ids start at 1 and are not reused, so stopping an old id a second time cannot end a newer
    // blocker.
    lastBlocker += 1;
    blockers.set(lastBlocker, type);
    return lastBlocker;
  },
  stop: (id) => blockers.delete(id),
  isStarted: (id) => blockers.has(id),
};

type PowerEvent =
  | "suspend"
  | "resume"
  | "lock-screen"
  | "unlock-screen"
  | "user-did-become-active"
  | "user-did-resign-active"
  | "on-ac"
  | "on-battery";

const LINUX_EVENTS: readonly PowerEvent[] = ["suspend", "resume"];

export const powerControls = {
  /** Emits the event, in any order, since real systems reorder and drop these events. Linux has few of them. */
  raise(event: PowerEvent) {
    if (process.platform === "linux" && !LINUX_EVENTS.includes(event)) return;
    // Set before the event is emitted, so a listener that calls `isOnBatteryPower()` reads the new
    // value. On Linux the return above keeps this unchanged.
    if (event === "on-ac" || event === "on-battery") onBattery = event === "on-battery";
    if (event === "suspend" && process.platform !== "linux") closeConnections();
    emitSafely(powerMonitor, event);
  },
  /** Emits 'shutdown'. Returns true if the application called `preventDefault()` to delay it. */
  shutDown: () => isWatchingShutdown && emitVetoable(powerMonitor, "shutdown"),
  setIdleState(state: IdleState) {
    idleState = state;
  },
  failIdleState(message: string) {
    idleState = new Error(message);
  },
  readBlockers: (): BlockerType[] => [...blockers.values()],
};
