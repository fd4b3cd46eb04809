/*
 * Wraps one page-wide timed gate for React. The first component to use `useStartupGate` starts the
 * delay, and a load outcome opens the gate sooner. Nothing here closes it again.
 */
import { useSyncExternalStore } from "react";
import type { WorkspaceViewEvent } from "../../../ipc/workspaceViewEvent.shared.ts";
import { createTimedGate } from "./timedGate.ts";

/* Lets the selected workspace load alone at start-up, until its first outcome or the timeout. */

const STARTUP_GATE_TIMEOUT_MS = 4000;

/**
 * Failures count as outcomes too, so a broken workspace does not use up the whole timeout.
 */
const LOAD_OUTCOMES: readonly WorkspaceViewEvent["event"][] = [
  "dom-ready",
  "did-finish-load",
  "did-stop-loading",
  "did-fail-load",
  "load-retry-exhausted",
  "render-process-gone",
];

const startupGate = createTimedGate(STARTUP_GATE_TIMEOUT_MS);

export const settleStartupGate = startupGate.open;

export function settleStartupGateOnOutcome({ event }: WorkspaceViewEvent): void {
  if (LOAD_OUTCOMES.includes(event)) settleStartupGate();
}

export function useStartupGate(): boolean {
  return useSyncExternalStore(startupGate.subscribe, startupGate.isOpen);
}
