import { decodeJwtExpiryMs } from "../../palvixProtocol/jsonWebTokens.shared.ts";

/*
 * Tokens expire by the service's clock. The local one may be hours ahead, for example after another OS has set it,
 * and every new token would then be taken for an expired one and renewed again.
 */

/** The service's time when it last answered, and the local clocks when that answer arrived. */
let lastAnswer:
  | { readonly serviceMs: number; readonly wallMs: number; readonly monotonicMs: number }
  | undefined;

/**
 * Call with the `Date` header of an answer that has just arrived. The tokens in it don't tell the time: the service may
 * repeat an earlier answer.
 */
export function synchronizeServiceTime(date: string | null): void {
  const serviceMs = Date.parse(date ?? "");
  if (!Number.isNaN(serviceMs)) {
    lastAnswer = { serviceMs, wallMs: Date.now(), monotonicMs: performance.now() };
  }
}

/** Returns the local time until the service has answered. */
export function getServiceTime(): number {
  if (!lastAnswer) return Date.now();
  const { serviceMs, wallMs, monotonicMs } = lastAnswer;
  // The wall clock may be set back, and the monotonic one may stand still while the machine sleeps.
  return serviceMs + Math.max(Date.now() - wallMs, performance.now() - monotonicMs);
}

/** Returns null if the token does not say when it expires. */
export function getRemainingTokenMs(accessToken: string | undefined): number | null {
  const expiresAt = decodeJwtExpiryMs(accessToken);
  return expiresAt === null ? null : expiresAt - getServiceTime();
}
