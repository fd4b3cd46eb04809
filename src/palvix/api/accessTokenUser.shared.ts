import * as z from "zod/mini";
import { decodeJwtPayload } from "../../palvixProtocol/jsonWebTokens.shared.ts";

const idClaim = () => z.union([z.string(), z.number()]);
const accessUserClaimsSchema = z.looseObject({
  sub: z.optional(idClaim()),
  users: z.optional(z.array(z.looseObject({ user_hash: z.string(), user_id: idClaim() }))),
});

const POSITIVE_DECIMAL_INTEGER = /^[1-9]\d*$/;

/** An access token does not belong to the account that it was requested for. */
export class WorkspaceAccessTokenIdentityError extends Error {}

/**
 * Returns the numeric id, as text, of the user that the token acts for. Throws a
 * `WorkspaceAccessTokenIdentityError` if that is not the given account. Does not verify the signature.
 */
export function getAccessTokenWorkspaceUser(
  token: string,
  { accountUserHash }: { readonly accountUserHash: string },
): { userId: string } {
  const { sub = "", users = [] } = decodeJwtPayload(token, accessUserClaimsSchema) ?? {};
  const activeUser = users.find((user) => String(user.user_id) === String(sub));
  const userId = String(activeUser?.user_id);
  if (!activeUser?.user_hash || !POSITIVE_DECIMAL_INTEGER.test(userId)) {
    throw new WorkspaceAccessTokenIdentityError("Token refresh did not identify the active Zorbel account");
  }
  if (activeUser.user_hash !== accountUserHash) {
    throw new WorkspaceAccessTokenIdentityError("Token refresh returned a different Zorbel account");
  }
  return { userId };
}
