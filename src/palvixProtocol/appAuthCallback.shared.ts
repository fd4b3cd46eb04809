/*
 * Validates browser sign-in callbacks and writes them in one canonical form. Parsing checks the
 * link around the fragment first and the parameters last. Building repeats the parameter check,
 * but throws where parsing returns null.
 */
import { hasExactSearchParamKeys, tryParseUrl } from "../lang/urls.shared.ts";
import {
  DESKTOP_APP_AUTH_CALLBACK_ACTION,
  DESKTOP_APP_AUTH_HANDLER,
  DESKTOP_APP_AUTH_PROTOCOL,
} from "./appLinks.shared.ts";

export const APP_AUTH_STATE_PATTERN = /^[A-Za-z0-9._~-]{32,256}$/;
const APP_AUTH_CALLBACK_CODE_PATTERN = /^[A-Za-z0-9_-]{32,128}$/;
const DESKTOP_APP_AUTH_CALLBACK_ERRORS = [
  "access_denied",
  "oauth_link_requires_signin",
  "oauth_provider_error",
];

// The parameters of a successful and of a failed sign-in callback, in canonical order.
const CODE_KEYS = ["app_auth_code", "app_pkce", "state"];
const ERROR_KEYS = ["error", "state"];

export function isCurrentDesktopAppAuthCallbackParams(params: URLSearchParams): boolean {
  // A missing parameter reads as an empty string, which fails both patterns and equals no listed
  // error.
  const read = (key: string) => params.get(key) ?? "";
  if (!APP_AUTH_STATE_PATTERN.test(read("state"))) return false;
  if (hasExactSearchParamKeys(params, CODE_KEYS)) {
    return read("app_pkce") === "1" && APP_AUTH_CALLBACK_CODE_PATTERN.test(read("app_auth_code"));
  }
  return (
    hasExactSearchParamKeys(params, ERROR_KEYS) && DESKTOP_APP_AUTH_CALLBACK_ERRORS.includes(read("error"))
  );
}

/** Returns the parameters from a callback link's fragment, or null if the link is not exactly that format. */
export function parseCurrentDesktopAppAuthCallback(link: string): URLSearchParams | null {
  const url = tryParseUrl(link);
  if (url?.protocol !== `${DESKTOP_APP_AUTH_PROTOCOL}:`) return null;
  // The host includes any port, so "auth-callback:1" is refused here. The path is empty or a
  // slash, depending on whether the link has one before its fragment.
  if (url.host !== DESKTOP_APP_AUTH_CALLBACK_ACTION || !["", "/"].includes(url.pathname)) return null;
  if (url.search || url.username || url.password) return null;
  const params = new URLSearchParams(url.hash.slice(1));
  return isCurrentDesktopAppAuthCallbackParams(params) ? params : null;
}

export function buildCanonicalDesktopAppAuthCallback(params: URLSearchParams): string {
  if (!isCurrentDesktopAppAuthCallbackParams(params)) {
    throw new Error("Cannot canonicalize an invalid desktop auth callback.");
  }
  // The check above admits just one of the two key sets, so the presence of an error settles which
  // it is, and each key read below has a value.
  const keys = params.has("error") ? ERROR_KEYS : CODE_KEYS;
  // The order comes from the key list and not from the input, so equal parameters in a different
  // order give the same link.
  const fragment = new URLSearchParams(keys.map((key): [string, string] => [key, params.get(key)!]));
  return `${DESKTOP_APP_AUTH_HANDLER}${DESKTOP_APP_AUTH_CALLBACK_ACTION}#${fragment}`;
}
