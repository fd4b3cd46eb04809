/*
 * Builds the https URLs that open a sign-in in the browser. E-mail and passkey sign-in go to the
 * authority's check-email page with the callback parameters in its own query, while the other
 * providers go to an API route that carries a whole callback URL in `redirect_url`. Both paths
 * resolve the auth root first and share one check of the binding, so a malformed binding throws
 * instead of yielding a URL.
 */
import { APP_AUTH_STATE_PATTERN } from "../../palvixProtocol/appAuthCallback.shared.ts";
import { DESKTOP_APP_AUTH_HANDLER } from "../../palvixProtocol/appLinks.shared.ts";
import {
  getZorbelAuthRootDomainForProductRoot,
  normalizePalvixRootDomain,
} from "../../servers/serviceHosts.shared.ts";

/** The authority's page that hands a finished browser sign-in back to the app. */
export const DESKTOP_APP_AUTH_CALLBACK_PATH = "/app-auth-callback";
/**
 * Unpadded base64url, 43 to 128 characters. A 32-byte SHA-256 digest encodes to exactly 43.
 */
const APP_AUTH_CODE_CHALLENGE_PATTERN = /^[A-Za-z0-9_-]{43,128}$/;

/** "zorbel" is sign-in by e-mail. */
export type PalvixOAuthProvider = "apple" | "zorbel" | "google" | "microsoft" | "passkey";

/** Ties a browser sign-in to this app: only the holder of both verifiers can redeem its code. */
export interface AppAuthBinding {
  readonly codeChallenge: string;
  readonly refreshDeliveryChallenge: string;
  readonly state: string;
}

const FLOW_LABELS: ReadonlyMap<string, string> = new Map([
  ["apple", "Apple"],
  ["google", "Google"],
  ["microsoft", "Microsoft"],
  ["passkey", "Passkey"],
]);

/**
 * "zorbel" has no entry in the map, so it gets the same fallback label as an unknown provider.
 */
export function getPalvixAuthFlowLabel(provider: string): string {
  return FLOW_LABELS.get(provider) ?? "Zorbel";
}

/** Returns the auth root of an environment. Throws if `rootDomain` is not one. */
export function resolvePalvixOAuthRootDomain(rootDomain: string): string {
  return getZorbelAuthRootDomainForProductRoot(normalizePalvixRootDomain(rootDomain));
}

function buildAppAuthCallbackParams(binding: AppAuthBinding, isGuest: boolean): URLSearchParams {
  const { codeChallenge, refreshDeliveryChallenge, state } = binding;
  const isValid =
    APP_AUTH_STATE_PATTERN.test(state) &&
    APP_AUTH_CODE_CHALLENGE_PATTERN.test(codeChallenge) &&
    APP_AUTH_CODE_CHALLENGE_PATTERN.test(refreshDeliveryChallenge);
  if (!isValid) throw new Error("Invalid desktop app-auth PKCE binding.");
  // Only the challenges go into the URL, never the verifiers that they were derived from.
  return new URLSearchParams({
    app: "true",
    app_handler: DESKTOP_APP_AUTH_HANDLER,
    redirectURL: DESKTOP_APP_AUTH_CALLBACK_PATH,
    guest: String(isGuest),
    state,
    app_pkce: "1",
    code_challenge: codeChallenge,
    code_challenge_method: "S256",
    refresh_delivery_challenge: refreshDeliveryChallenge,
    refresh_delivery_challenge_method: "S256",
  });
}

/**
 * `authRoot` must already be resolved, because it goes into the URL unchanged.
 */
function buildAppAuthRedirectUrl(authRoot: string, binding: AppAuthBinding, isGuest: boolean): string {
  const query = buildAppAuthCallbackParams(binding, isGuest);
  return `https://${authRoot}${DESKTOP_APP_AUTH_CALLBACK_PATH}?${query}`;
}

/** Returns the URL of the authority's page for e-mail and passkey sign-in. */
function buildPalvixPasskeyUrl(rootDomain: string, binding: AppAuthBinding, isGuest = false): string {
  const authRoot = resolvePalvixOAuthRootDomain(rootDomain);
  return `https://${authRoot}/check-email?${buildAppAuthCallbackParams(binding, isGuest)}`;
}

export function buildPalvixOAuthUrl(
  rootDomain: string,
  provider: PalvixOAuthProvider,
  binding: AppAuthBinding,
  isGuest = false,
): string {
  if (provider === "zorbel" || provider === "passkey")
    return buildPalvixPasskeyUrl(rootDomain, binding, isGuest);
  const authRoot = resolvePalvixOAuthRootDomain(rootDomain);
  // `URLSearchParams` encodes the nested URL, so its own "?" and "&" cannot split the outer query.
  // `state` therefore travels twice: here and inside `redirect_url`.
  const query = new URLSearchParams({
    isGuest: String(isGuest),
    redirect_url: buildAppAuthRedirectUrl(authRoot, binding, isGuest),
    state: binding.state,
  });
  // After the branch above, the type leaves only apple, google and microsoft, which need no
  // encoding in a path.
  return `https://${authRoot}/api/v1/oauth/${provider}?${query}`;
}
