import type { NativeCardOutcome } from "./nativeCards.ts";

const CARD_EXPIRY_TOLERANCE_MS = 1000;

/** True if the card expired. The outcome is "dismiss" both then and when the user closes the card. */
export function isCardExpiry(outcome: NativeCardOutcome, expiresAt: number): boolean {
  return outcome === "dismiss" && Date.now() >= expiresAt - CARD_EXPIRY_TOLERANCE_MS;
}
