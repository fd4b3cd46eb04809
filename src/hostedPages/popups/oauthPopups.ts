import type { Size } from "electron";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";

/* Recognises the popups in which a hosted page signs in to an identity provider or an integration. */

export const OAUTH_POPUP_SIZE: Size = { width: 600, height: 700 };

/** Each also covers its subdomains. */
const OAUTH_PROVIDER_DOMAINS = [
  "google.com",
  "gstatic.com",
  "github.com",
  "gitlab.com",
  "bitbucket.org",
  "microsoftonline.com",
  "microsoft.com",
  "live.com",
  "okta.com",
  "auth0.com",
  "apple.com",
  "facebook.com",
  "linkedin.com",
  "twitter.com",
  "x.com",
  "slack.com",
];

/** Hosts that serve nothing but sign-in, so that the path does not matter. */
const OAUTH_AUTH_HOST_PATTERNS = [
  /^accounts\.google\.com$/,
  /^login\.microsoftonline\.com$/,
  /^login\.live\.com$/,
  /^appleid\.apple\.com$/,
  /\.okta\.com$/,
  /\.auth0\.com$/,
];

const OAUTH_FRAME_NAMES = ["Login", "OAuth", "oauth"];
const INTEGRATION_AUTH_COMPLETION_PATH = "/integration-complete";
const OAUTH_PATH_FRAGMENTS = [
  "/oauth",
  "/sso",
  "/saml",
  "/authorize",
  "/auth/",
  "/signin",
  "/login",
  INTEGRATION_AUTH_COMPLETION_PATH,
];

export function isOAuthPopup(frameName: string, rawUrl: string, openerServerUrl: string): boolean {
  const url = tryParseUrl(rawUrl);
  if (!url || !tryParseUrl(openerServerUrl) || url.username || url.password) return false;
  const path = url.pathname.toLowerCase();
  const hasOAuthPath = OAUTH_PATH_FRAGMENTS.some((fragment) => path.includes(fragment));
  if (url.protocol === "https:" && isProviderSignIn(url.hostname, hasOAuthPath)) return true;

  // A `blob:` URL has its creator's origin too.
  const isOwn =
    /^https?:$/.test(url.protocol) && getMatchingServerUrl(rawUrl, [openerServerUrl]) !== undefined;
  return isOwn && (hasOAuthPath || OAUTH_FRAME_NAMES.includes(frameName));
}

function isProviderSignIn(host: string, hasOAuthPath: boolean): boolean {
  if (OAUTH_AUTH_HOST_PATTERNS.some((pattern) => pattern.test(host))) return true;
  return hasOAuthPath && OAUTH_PROVIDER_DOMAINS.some((domain) => `.${host}`.endsWith(`.${domain}`));
}
