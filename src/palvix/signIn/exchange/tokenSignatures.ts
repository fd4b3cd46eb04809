/*
 * Verifies the ES256 signatures of a new access and refresh token against the published keys. Both
 * tokens are parsed first, then one key set is chosen for the pair, and each signature is checked
 * with the key that its header names. The first failure throws, and success returns nothing.
 */
import { verify } from "node:crypto";
import * as z from "zod/mini";
import { tryParseJson } from "../../../lang/values.shared.ts";
import { isCompactPalvixJwt, type TokenKind } from "../../../palvixProtocol/jsonWebTokens.shared.ts";
import { BASE64URL_256_BIT_VALUE, type LoadAuthKeys } from "./signingKeys.ts";

/**
 * Two 32-byte integers, r and s, one after the other.
 */
const ES256_SIGNATURE_BYTES = 64;
const MALFORMED_TOKEN = "Zorbel authentication token is malformed.";
const INVALID_SIGNATURE = "Zorbel authentication token signature is invalid.";

const protectedHeaderSchema = z.object({
  alg: z.literal("ES256"),
  kid: BASE64URL_256_BIT_VALUE,
  // `crit` lists extensions that a verifier must understand, and this one understands none.
  crit: z.optional(z.never()),
});

function parseAuthToken(token: string, kind: TokenKind) {
  if (!isCompactPalvixJwt(token, kind)) throw new Error(MALFORMED_TOKEN);
  const [encodedHeader = "", encodedPayload = "", encodedSignature = ""] = token.split(".");
  const header = tryParseJson(Buffer.from(encodedHeader, "base64url").toString());
  if (header === undefined) throw new Error(MALFORMED_TOKEN);
  const keyId = protectedHeaderSchema.safeParse(header).data?.kid;
  if (!keyId) throw new Error("Zorbel authentication token uses an unsupported signature.");
  const signature = Buffer.from(encodedSignature, "base64url");
  if (signature.length !== ES256_SIGNATURE_BYTES) throw new Error(INVALID_SIGNATURE);
  // The signature covers the encoded text and not the decoded JSON, so the parts are joined again
  // exactly as received.
  return { keyId, signature, signedBytes: Buffer.from(`${encodedHeader}.${encodedPayload}`) };
}

interface SignedTokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly rootDomain: string;
  readonly signal: AbortSignal;
}

/** Throws unless both tokens are signed with keys that the authority of `rootDomain` publishes. */
export async function verifyDesktopAppAuthTokenSignatures(
  { accessToken, refreshToken, rootDomain, signal }: SignedTokens,
  loadAuthKeys: LoadAuthKeys,
): Promise<void> {
  // Parsing comes before loading, so a malformed token costs no key request.
  const tokens = [parseAuthToken(accessToken, "access"), parseAuthToken(refreshToken, "refresh")];
  const knownKeys = await loadAuthKeys(rootDomain, signal);
  const areKeysKnown = tokens.every(({ keyId }) => knownKeys.has(keyId));
  // An unknown key id may belong to a key published after the set was cached, so the set is loaded
  // once more. If the id is still missing, the loop below throws.
  const keys = areKeysKnown ? knownKeys : await loadAuthKeys(rootDomain, signal, true);
  for (const { keyId, signature, signedBytes } of tokens) {
    const key = keys.get(keyId);
    // Node expects a DER signature by default, but a JWT carries r and s as plain bytes.
    if (!key || !verify("sha256", signedBytes, { key, dsaEncoding: "ieee-p1363" }, signature)) {
      throw new Error(INVALID_SIGNATURE);
    }
  }
}
