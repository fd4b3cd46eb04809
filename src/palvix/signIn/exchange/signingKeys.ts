/*
 * Loads the public keys that an authority publishes for its tokens and caches them per host. A
 * load fetches the set as bounded text, checks it as a whole, and stores it only if it passed. The
 * kind of error carries meaning: an `OAuthError` has its own retry flag, while a plain `Error`
 * marks an unacceptable answer, which the code exchange treats as final.
 */
import { createPublicKey, type KeyObject } from "node:crypto";
import * as z from "zod/mini";
import { MS_PER_HOUR } from "../../../lang/time.shared.ts";
import { tryParseJson } from "../../../lang/values.shared.ts";
import { isRedirectedResponse, type PalvixFetch } from "../../api/apiRequest.ts";
import { readBoundedTextResponse } from "../../api/responseBodies.ts";
import {
  createAuthCallbackError,
  getUnderlyingErrorMetadata,
  isRetryableExchangeStatus,
} from "../signInErrors.ts";

const AUTH_JWKS_PATH = "/.well-known/jwks.json";
const MAX_AUTH_JWKS_BYTES = 16_384;
const AUTH_JWKS_CACHE_MS = 6 * MS_PER_HOUR;
const KEYS_UNAVAILABLE = "Zorbel authentication signing keys are unavailable.";

/**
 * 32 bytes are 256 bits, which take 43 base64url characters of 6 bits each, without padding.
 */
export const BASE64URL_256_BIT_VALUE = z.string().check(z.regex(/^[A-Za-z0-9_-]{43}$/));

/**
 * One key that does not match rejects the whole set, as does an empty list.
 */
const keySetSchema = z.object({
  keys: z
    .array(
      z.object({
        kty: z.literal("EC"),
        crv: z.literal("P-256"),
        alg: z.literal("ES256"),
        use: z.literal("sig"),
        kid: BASE64URL_256_BIT_VALUE,
        x: BASE64URL_256_BIT_VALUE,
        y: BASE64URL_256_BIT_VALUE,
      }),
    )
    .check(z.minLength(1)),
});

/** Public keys by key id. */
type AuthKeys = ReadonlyMap<string, KeyObject>;

/** Fails with an `OAuthError` if the keys did not arrive, and with a plain error if they are unacceptable. */
export type LoadAuthKeys = (
  authRoot: string,
  signal: AbortSignal,
  forceRefresh?: boolean,
) => Promise<AuthKeys>;

export function createAuthKeyLoader(fetchImpl: PalvixFetch): LoadAuthKeys {
  const cachedKeys = new Map<string, { readonly expiresAt: number; readonly keys: AuthKeys }>();
  return async (authRoot, signal, forceRefresh = false) => {
    const cached = cachedKeys.get(authRoot);
    // A set stored at 0 serves until just before 21,600,000 ms. `forceRefresh` passes over a set
    // that is still fresh, for a key id that it lacks.
    if (cached && !forceRefresh && cached.expiresAt > Date.now()) return cached.keys;
    const keys = parseKeySet(await fetchKeySet(authRoot, signal, fetchImpl));
    // Reached only after a successful parse, so a failed reload leaves the earlier entry in place.
    cachedKeys.set(authRoot, { expiresAt: Date.now() + AUTH_JWKS_CACHE_MS, keys });
    return keys;
  };
}

function createKeyTransportError(cause: unknown): Error {
  return createAuthCallbackError(
    "Zorbel authentication signing keys could not be loaded. Please try again.",
    true,
    {
      exchangeCategory: "transport",
      ...getUnderlyingErrorMetadata(cause),
    },
  );
}

async function fetchKeySet(authRoot: string, signal: AbortSignal, fetchImpl: PalvixFetch): Promise<string> {
  const url = `https://${authRoot}${AUTH_JWKS_PATH}`;
  // Chromium's HTTP cache would answer a forced refresh with the set from before a key rotation.
  const request = {
    method: "GET",
    cache: "no-store",
    credentials: "omit",
    redirect: "error",
    signal,
  } as const;
  const response = await fetchImpl(url, request).catch((error) => {
    throw createKeyTransportError(error);
  });
  if (!response.ok) {
    throw createAuthCallbackError(KEYS_UNAVAILABLE, isRetryableExchangeStatus(response.status), {
      exchangeCategory: "http-response",
      responseStatus: response.status,
    });
  }
  if (isRedirectedResponse(response, url)) throw new Error(KEYS_UNAVAILABLE);
  // Created up front so that the `catch` below can recognise it by identity. An oversized set is
  // final, while a broken connection is worth a retry.
  const oversized = new Error("Zorbel authentication signing keys are oversized.");
  return readBoundedTextResponse(response, MAX_AUTH_JWKS_BYTES, () => oversized).catch((error) => {
    throw error === oversized ? error : createKeyTransportError(error);
  });
}

function parseKeySet(text: string): AuthKeys {
  const body = tryParseJson(text);
  // Text that is not JSON may come from something between the app and the service, so it is
  // retryable, unlike JSON of the wrong shape.
  if (body === undefined) {
    throw createAuthCallbackError(
      "Zorbel authentication signing keys could not be read. Please try again.",
      true,
      {
        exchangeCategory: "malformed-response",
      },
    );
  }
  const keys = keySetSchema.safeParse(body).data?.keys;
  if (!keys) throw new Error("Zorbel authentication signing keys are malformed.");
  // A `Map` would silently keep the last of two keys with the same id.
  if (new Set(keys.map(({ kid }) => kid)).size !== keys.length) {
    throw new Error("Zorbel authentication signing key ids are ambiguous.");
  }
  return new Map(keys.map((key) => [key.kid, createPublicKey({ key, format: "jwk" })]));
}
