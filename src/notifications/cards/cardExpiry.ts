import type { NativeCardOutcome } from "./nativeCards.ts";

const CARD_EXPIRY_TOLERANCE_MS = 1000;

/** Tells a card that ran out of time from one that the user has closed, since both answer "dismiss". */
export function isCardExpiry(outcome: NativeCardOutcome, expiresAt: number): boolean {
  return outcome === "dismiss" && Date.now() >= expiresAt - CARD_EXPIRY_TOLERANCE_MS;
}
