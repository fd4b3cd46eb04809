/*
 * Asks the service to end a session, or polls how an earlier request is going, and reduces the
 * answer to one status. The request id and the proof are checked before anything is sent.
 * `withPalvixApiResponse` then gets `readLogoutStatus` as the reader of the response. That reader
 * returns "complete" or "pending" only where the HTTP status and the body agree, and turns a 404
 * into "unknown". Other answers become errors.
 */
import * as z from "zod/mini";
import { discardBody } from "../../lang/discardBody.ts";
import { isBoundedPalvixAuthToken } from "../../palvixProtocol/jsonWebTokens.shared.ts";
import { USER_HASH_PATTERN } from "../../palvixProtocol/tokenClaims.shared.ts";
import { NATIVE_LOGOUT_REQUEST_ID_PATTERN } from "../../state/credentials/revocationJobs.ts";
import { createPalvixApiError } from "./apiErrors.shared.ts";
import {
  createResponseError,
  getPalvixAuthEndpoint,
  JSON_REQUEST_HEADERS,
  type PalvixFetch,
  withPalvixApiResponse,
} from "./apiRequest.ts";
import {
  MAX_AUTH_RESPONSE_LENGTH,
  readBoundedPalvixJson,
  readPalvixApiErrorResponse,
} from "./responseBodies.ts";

/** "unknown" means that the service has no record of the request id. */
export type NativeLogoutStatus = "complete" | "pending" | "unknown";

/** A token of the session that is to be ended. */
export type NativeLogoutProof =
  { readonly accessToken: string } | { readonly refreshToken: string; readonly userHash: string };

/**
 * Accepts any string as `status`, because `readLogoutStatus` compares it with the single value
 * that the HTTP status allows.
 */
const logoutResponseSchema = z.object({ success: z.literal(true), data: z.object({ status: z.string() }) });

/** Asks the service to end a session. Without a proof, only polls the status of an earlier request. */
export async function requestNativeLogoutDirect(
  requestId: string,
  proof: NativeLogoutProof | undefined,
  fetchImpl: PalvixFetch,
  rootDomain?: string,
): Promise<NativeLogoutStatus> {
  if (!NATIVE_LOGOUT_REQUEST_ID_PATTERN.test(requestId)) {
    throw createPalvixApiError(
      "Native logout request id is invalid.",
      400,
      "NATIVE_LOGOUT_REQUEST_ID_INVALID",
    );
  }
  if (proof && !isBoundedProof(proof)) {
    throw createPalvixApiError("Native logout proof is invalid.", 400, "NATIVE_LOGOUT_PROOF_INVALID");
  }
  // An access token travels in a header, but a refresh token goes into the body together with its
  // user hash. The proof that does not apply is false or undefined, and spreading either adds
  // nothing. A poll without a proof therefore sends just the request id.
  const authorization = proof && "accessToken" in proof && { Authorization: `Bearer ${proof.accessToken}` };
  const refreshProof = proof &&
    "refreshToken" in proof && { refresh_token: proof.refreshToken, user_hash: proof.userHash };
  const request = {
    method: "POST",
    headers: { ...JSON_REQUEST_HEADERS, ...authorization },
    body: JSON.stringify({ request_id: requestId, ...refreshProof }),
  };
  const endpoint = getPalvixAuthEndpoint("/api/v1/auth/native-logout", rootDomain);
  return withPalvixApiResponse(endpoint, request, "Native session revocation", fetchImpl, readLogoutStatus);
}

function isBoundedProof(proof: NativeLogoutProof): boolean {
  return "accessToken" in proof
    ? isBoundedPalvixAuthToken(proof.accessToken, "access")
    : isBoundedPalvixAuthToken(proof.refreshToken, "refresh") && USER_HASH_PATTERN.test(proof.userHash);
}

async function readLogoutStatus(response: Response): Promise<NativeLogoutStatus> {
  const { status } = response;
  if (status === 404) {
    discardBody(response);
    return "unknown";
  }
  if (status !== 200 && status !== 202) {
    const summary = await readPalvixApiErrorResponse(response);
    throw createResponseError("Failed to revoke native session", status, summary);
  }
  // A 200 must say "complete" and a 202 must say "pending". A 200 whose body says "pending" ends
  // in the error below, as does a body of another shape, for which `safeParse` yields no data.
  const expected = status === 200 ? "complete" : "pending";
  const body = await readBoundedPalvixJson(response, MAX_AUTH_RESPONSE_LENGTH);
  if (logoutResponseSchema.safeParse(body).data?.data.status === expected) return expected;
  throw createPalvixApiError(
    "Zorbel returned an invalid native logout response.",
    502,
    "NATIVE_LOGOUT_RESPONSE_INVALID",
  );
}
