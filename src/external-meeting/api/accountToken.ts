import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { getAccessTokenWorkspaceUser } from "../../palvix/api/accessTokenUser.shared.ts";
import { getFreshAccountAccessToken } from "../../palvix/tokens/accountAccessToken.ts";
import type { WorkspaceIdentity } from "./workspaceIdentity.ts";

const WORKSPACE_API_EXECUTION_TIMEOUT_MS = 16_000;

/**
 * Returns an access token of the identity's account. Pass a token that the service has refused as
 * `rejectedToken`. `operation` names the request in the error of a time-out.
 */
export async function fetchFreshAccountToken(
  identity: WorkspaceIdentity,
  operation: "Token refresh" | "Terminal token refresh" | "Calendar token refresh",
  rejectedToken?: string,
): Promise<string> {
  const token = await withPromiseTimeout(
    getFreshAccountAccessToken(identity.accountUserHash, rejectedToken),
    WORKSPACE_API_EXECUTION_TIMEOUT_MS,
    `${operation} timed out`,
  );
  getAccessTokenWorkspaceUser(token, identity);
  return token;
}
