import { MS_PER_SECOND } from "../../lang/time.shared.ts";
import {
  decodeJwtExpiryMs,
  decodeJwtPayload,
  jwtClaimsRecord,
} from "../../palvixProtocol/jsonWebTokens.shared.ts";

/*
 * Tokens expire by the service's clock. The local one may be hours ahead, for example after another OS has set it,
 * and every new token would then be taken for an expired one and renewed again.
 */

/** The service's time when it last issued a token, and the local clocks when that token arrived. */
let lastIssue:
  | { readonly serviceMs: number; readonly wallMs: number; readonly monotonicMs: number }
  | undefined;

/** Call with an access token that the service has just issued. */
export function synchronizeServiceTime(accessToken: string): void {
  const issuedAt = decodeJwtPayload(accessToken, jwtClaimsRecord)?.iat;
  if (typeof issuedAt !== "number") return;
  lastIssue = {
    serviceMs: issuedAt * MS_PER_SECOND,
    wallMs: Date.now(),
    monotonicMs: performance.now(),
  };
}

/** Returns the local time until the service has issued a token. */
export function getServiceTime(): number {
  if (!lastIssue) return Date.now();
  const { serviceMs, wallMs, monotonicMs } = lastIssue;
  // The wall clock may be set back, and the monotonic one may stand still while the machine sleeps.
  return serviceMs + Math.max(Date.now() - wallMs, performance.now() - monotonicMs);
}

/** Returns null if the token does not say when it expires. */
export function getRemainingTokenMs(accessToken: string | undefined): number | null {
  const expiresAt = decodeJwtExpiryMs(accessToken);
  return expiresAt === null ? null : expiresAt - getServiceTime();
}
