/*
 * Implements the authority's side of signing in a native application through the browser.
 * Parameters come either straight from a page's URL or from the redirect nested in a provider URL,
 * and both ways end in the same checks. Once accounts are chosen, a code is stored in the shared
 * records together with the parsed parameters. The exchange compares its request with that record,
 * creates the session and keeps the answer there, so a repeat with the same nonce gets the same
 * tokens.
 */
import * as z from "zod/mini";
import type { Authority, Endpoint } from "./authority.ts";
import type { TokenAnswer } from "./nativeSessions.ts";
import { createSuccess, parseJsonBody, parseQuery, Refusal, refuseCookies } from "./refusal.ts";
import { createSecret, sha256 } from "./secrets.ts";

export const APP_HANDLER = "ai.palvix.desktop://";
export const CALLBACK_PAGE = "/app-auth-callback";

const CODE_LIFETIME_MS = 5 * 60_000;

const matching = (pattern: RegExp) => z.string().check(z.regex(pattern));
const stateSchema = matching(/^[\w.~-]{32,256}$/);
/**
 * A SHA-256 digest has 32 bytes, which take 43 base64url characters without padding, so a shorter
 * challenge cannot hold one.
 */
const challengeSchema = matching(/^[\w-]{43,128}$/);
const verifierSchema = matching(/^[\w.~-]{43,128}$/);
const flagSchema = z.enum(["true", "false"]);

const signInParametersSchema = z.strictObject({
  app: z.literal("true"),
  app_handler: z.literal(APP_HANDLER),
  redirectURL: z.literal(CALLBACK_PAGE),
  guest: flagSchema,
  state: stateSchema,
  app_pkce: z.literal("1"),
  code_challenge: challengeSchema,
  code_challenge_method: z.literal("S256"),
  refresh_delivery_challenge: challengeSchema,
  refresh_delivery_challenge_method: z.literal("S256"),
});

export type SignInParameters = z.infer<typeof signInParametersSchema>;

export interface Loopback {
  readonly url: string;
  /** The SHA-256 of the public key with which the application signs its answer. */
  readonly keyFingerprint: string;
}

/**
 * The digits alone admit ports from 1000 to 99999, so readLoopback has to check the range as well.
 */
const LOOPBACK_STATE =
  /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}\.win\.([1-9]\d{3,4})\.([\w-]{43})$/;

/** Returns the loopback server that a state names, or undefined if the callback takes the app scheme. */
export function readLoopback(state: string): Loopback | undefined {
  // A state without the marker is valid, but once the marker appears the whole pattern must match.
  if (!state.includes(".win.")) return undefined;
  // A failed match yields an empty list, which leaves keyFingerprint undefined and leads to the
  // refusal. Port 70000 matches the pattern and fails only at the upper limit.
  const [, port, keyFingerprint] = LOOPBACK_STATE.exec(state) ?? [];
  if (!keyFingerprint || Number(port) < 1024 || Number(port) > 65535)
    throw new Refusal(400, "INVALID_REQUEST", "The state names no usable loopback server");
  return { url: `http://127.0.0.1:${port}/zorbel-app-auth-callback`, keyFingerprint };
}

export function parseSignInParameters(url: URL): SignInParameters {
  const parameters = parseQuery(signInParametersSchema, url);
  // Called only for its refusal, so that a malformed loopback state fails during parsing. The
  // result is discarded.
  readLoopback(parameters.state);
  // Equal challenges would let a single verifier satisfy both proofs at the exchange.
  if (parameters.code_challenge === parameters.refresh_delivery_challenge)
    throw new Refusal(400, "INVALID_REQUEST", "The two challenges must come from different verifiers");
  return parameters;
}

const providerStartSchema = z.strictObject({
  isGuest: flagSchema,
  redirect_url: z.url(),
  state: stateSchema,
});

/** Parses the URL that starts a sign-in with an identity provider. */
export function parseProviderStart(url: URL, root: string): SignInParameters {
  const { isGuest, redirect_url, state } = parseQuery(providerStartSchema, url);
  const redirect = new URL(redirect_url);
  // Comparing the whole address with one rebuilt from fixed parts rules out another host, a user
  // name, a longer path or a fragment. With user@ before the host, for example, href keeps the
  // user name and the rebuilt address lacks it.
  if (redirect.href !== `https://${root}${CALLBACK_PAGE}${redirect.search}`)
    throw new Refusal(
      400,
      "REDIRECT_NOT_ALLOWED",
      "The redirect must lead to this authority's callback page",
    );
  const parameters = parseSignInParameters(redirect);
  // The outer URL and the redirect each carry the state and the guest flag, and both copies must
  // agree.
  if (parameters.state !== state || parameters.guest !== isGuest)
    throw new Refusal(400, "STATE_MISMATCH", "The redirect belongs to another sign-in");
  return parameters;
}

export interface AppSignInCode {
  readonly code: string;
  readonly root: string;
  readonly parameters: SignInParameters;
  readonly userHashes: readonly string[];
  readonly expiresAt: number;
  redeemed?: { readonly nonce: string; readonly answer: TokenAnswer };
}

/** Returns a one-time code for the accounts that the user chose in the browser. */
export function issueAppSignInCode(
  { records, now }: Authority,
  signIn: Pick<AppSignInCode, "root" | "parameters" | "userHashes">,
): string {
  const code = createSecret();
  records.appSignInCodes.push({ ...signIn, code, expiresAt: now() + CODE_LIFETIME_MS });
  return code;
}

/**
 * The code, state and handler are plain strings here, so a wrong value reaches the comparison with
 * the stored record and gets its more specific refusal.
 */
const exchangeSchema = z.strictObject({
  app_handler: z.string(),
  code: z.string(),
  code_verifier: verifierSchema,
  exchange_nonce: matching(/^[\w-]{32,256}$/),
  refresh_delivery_verifier: verifierSchema,
  state: z.string(),
});

export const exchangeAppSignInCode: Endpoint = async (
  { records, now, nativeSessions },
  request,
  { root },
) => {
  refuseCookies(request);
  const body = await parseJsonBody(exchangeSchema, request);
  const issued = records.appSignInCodes.find((one) => one.code === body.code && one.root === root);
  // If no code was found, the left side is undefined and differs from the required string in the
  // body, so this also covers an unknown code.
  if (issued?.parameters.state !== body.state || issued.parameters.app_handler !== body.app_handler)
    throw new Refusal(400, "APP_AUTH_CODE_INVALID", "The code, state and handler do not belong together");
  // The verifiers are checked before any stored answer is considered, so a repeat has to prove
  // them just as the first request does.
  if (
    sha256(body.code_verifier) !== issued.parameters.code_challenge ||
    sha256(body.refresh_delivery_verifier) !== issued.parameters.refresh_delivery_challenge
  )
    throw new Refusal(400, "APP_AUTH_VERIFIER_INVALID", "A verifier does not match its challenge");

  // A repeated request is answered even after the code has expired, or its session could never be revoked.
  if (!issued.redeemed) {
    // The limit itself counts as expired: a code issued at 0 is refused from 300000 on.
    if (now() >= issued.expiresAt) throw new Refusal(400, "APP_AUTH_HANDOFF_EXPIRED", "The code has expired");
    const answer = await nativeSessions.create(root, issued.userHashes);
    issued.redeemed = { nonce: body.exchange_nonce, answer };
  }
  // The request that has just redeemed the code passes, since its own nonce was stored.
  if (issued.redeemed.nonce !== body.exchange_nonce)
    throw new Refusal(400, "APP_AUTH_CODE_USED", "The code has been used");
  return createSuccess(issued.redeemed.answer);
};
