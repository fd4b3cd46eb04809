/*
 * Ends one account of a desktop session and reports how far that has got. A request carries a
 * refresh token or an access token as proof, or is a bare poll by id. The first proven request is
 * stored under its id and root, the account is revoked through `nativeSessions`, and the answer is
 * read from the session's live accounts. Later requests with that id find the stored record and
 * need no proof.
 */
import * as z from "zod/mini";
import type { Authority, Endpoint } from "./authority.ts";
import type { Revocation } from "./nativeSessions.ts";
import {
  createFailure,
  createSuccess,
  parseJsonBody,
  Refusal,
  readBearerToken,
  refuseCookies,
} from "./refusal.ts";

export interface LogoutRequest {
  readonly id: string;
  readonly root: string;
  readonly revocation: Revocation;
}

const request_id = z.string().check(z.regex(/^[\w-]{43}$/));
const logoutSchema = z.union([
  z.strictObject({ request_id }),
  z.strictObject({ request_id, refresh_token: z.string(), user_hash: z.string() }),
]);

/** Returns the account that the request proves a right to end, or undefined for a status poll. */
async function readProof(
  { nativeSessions }: Authority,
  request: Request,
  root: string,
  body: z.infer<typeof logoutSchema>,
): Promise<Revocation | undefined> {
  // Only the header's presence counts here. A malformed one goes on to `readAccessToken` and is
  // refused there, instead of passing for a poll.
  const hasBearer = request.headers.has("authorization");
  if ("refresh_token" in body) {
    if (hasBearer) throw new Refusal(400, "NATIVE_LOGOUT_PROOF_INVALID", "Send one proof, not two");
    const { session } = await nativeSessions.readRefreshToken(root, body.refresh_token);
    // Looks at all accounts of the session, not just the live ones, so that repeating a finished
    // sign-out under its id still succeeds.
    if (!session.userHashes.includes(body.user_hash))
      throw new Refusal(403, "NATIVE_LOGOUT_PROOF_INVALID", "The token does not name this account");
    return { sessionId: session.id, userHash: body.user_hash, proof: "refresh" };
  }
  if (!hasBearer) return undefined;
  const { session, user } = await nativeSessions.readAccessToken(root, readBearerToken(request));
  return { sessionId: session.id, userHash: user.userHash, proof: "access" };
}

function isOutstanding({ nativeSessions }: Authority, { sessionId, userHash }: Revocation): boolean {
  return nativeSessions.find(sessionId)!.liveUserHashes.includes(userHash);
}

export const nativeLogout: Endpoint = async (authority, request, { root }) => {
  refuseCookies(request);
  const body = await parseJsonBody(logoutSchema, request);
  const proved = await readProof(authority, request, root, body);
  const { logoutRequests } = authority.records;
  const known = logoutRequests.find((one) => one.id === body.request_id && one.root === root)?.revocation;
  const revocation = known ?? proved;

  // Every sign-out begins with a poll, so an unknown id is an ordinary answer and not a refusal.
  if (!revocation) return createFailure({ status: 404, key: "NOT_FOUND", message: "No such request" });
  if (proved && (proved.sessionId !== revocation.sessionId || proved.userHash !== revocation.userHash))
    throw new Refusal(409, "NATIVE_LOGOUT_REQUEST_CONFLICT", "The request id belongs to another sign-out");
  // A known id skips the check for a live account, because its own sign-out may have ended that
  // account already and a retry must still get 200.
  if (!known) {
    if (!isOutstanding(authority, revocation)) {
      const key = revocation.proof === "refresh" ? "REFRESH_TOKEN_REVOKED" : "UNAUTHORIZED";
      throw new Refusal(401, key, "The account has signed out");
    }
    logoutRequests.push({ id: body.request_id, root, revocation });
    // While sign-outs are deferred the account stays live, so the answer below is 202 until it is
    // revoked.
    if (!authority.isDeferringLogouts) authority.nativeSessions.revoke(revocation);
  }
  return isOutstanding(authority, revocation)
    ? createSuccess({ status: "pending" }, 202)
    : createSuccess({ status: "complete" });
};
