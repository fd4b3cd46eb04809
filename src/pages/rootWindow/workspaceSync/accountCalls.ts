import { omitUndefined } from "../../../lang/records.shared.ts";
import { createPalvixApiError, type PalvixApiResult } from "../../../palvix/api/apiErrors.shared.ts";
import type {
  BootstrapAccount,
  PalvixAccountList,
} from "../../../palvixProtocol/bootstrapAccounts.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";

/* Service calls. The main process makes them for the page, because only it holds the refresh tokens. */

export interface ResolvedSession {
  readonly accessToken: string;
  readonly expiresAt: number;
  readonly refreshTokenStatus: "refreshed" | "not-attempted";
  readonly userHash: string;
}

function unwrapPalvixApiResult<Value>(reply: unknown): Value {
  const result = reply as PalvixApiResult<Value>;
  if (result.ok) return result.value;
  const { message, status, code } = result.error;
  throw createPalvixApiError(message, status, code);
}

/** Confirms the account's session, and refreshes it if needed. */
export async function resolveAuthSession(
  accessToken: string | undefined,
  userHash: string,
  pendingLoginId?: string,
): Promise<ResolvedSession> {
  const request = omitUndefined({ userHash, accessToken: accessToken || undefined, pendingLoginId });
  return unwrapPalvixApiResult(await invokeMain("palvix/api-resolve-auth-session", request));
}

export async function getAccounts(userHash: string, pendingLoginId?: string): Promise<PalvixAccountList> {
  const request = omitUndefined({ userHash, pendingLoginId });
  return unwrapPalvixApiResult(await invokeMain("palvix/api-get-accounts", request));
}

/** Returns the requested account and the accounts linked to it. */
export function extractLinkedAccounts(response: PalvixAccountList): readonly BootstrapAccount[] {
  return response.success ? response.data.accounts : [];
}
