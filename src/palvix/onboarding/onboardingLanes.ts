/*
 * Classifies URLs for the onboarding view: inside its lane, on a sign-in page, or on a workspace's
 * host. The checks take raw text and go through `parseHttpsUrl`, so malformed or non-https input
 * yields false or undefined instead of an error.
 */
import { tryParseUrl } from "../../lang/urls.shared.ts";
import {
  getZorbelAuthRootDomainForHostname,
  isZorbelAuthAuthorityHostname,
  isZorbelNonWorkspaceServiceHostname,
} from "../../servers/serviceHosts.shared.ts";
import type { WorkspaceOnboardingPage } from "./onboardingState.shared.ts";

/* A lane is the set of URLs that the onboarding view may show. */

const ONBOARDING_PATH_PREFIXES: Readonly<Record<WorkspaceOnboardingPage, readonly string[]>> = {
  "create-workspace": [
    "/workspace/calendar",
    "/workspace/create",
    "/workspace/invite",
    "/workspace/join",
    "/workspace/not-found",
    "/workspace/onboarding",
    "/workspace/portals",
    "/workspace/select",
  ],
  "account-settings": ["/settings"],
};

const WEB_SIGN_IN_PATH_PREFIXES = [
  "/accounts",
  "/check-email",
  "/confirm",
  "/connect",
  "/instant-authentication",
  "/login",
  "/set-password",
  "/sign-up",
];

/**
 * `page` selects the allowed paths. `authorityHost` is compared with a parsed `hostname`, so it
 * must be in lower case and without a port.
 */
export interface OnboardingLane {
  readonly page: WorkspaceOnboardingPage;
  readonly authorityHost: string;
}

export function parseHttpsUrl(text: string): URL | undefined {
  const url = tryParseUrl(text);
  return url?.protocol === "https:" ? url : undefined;
}

/** Returns undefined unless the URL is https on one of the service's sign-in authorities. */
export function parseAuthorityUrl(text: string): URL | undefined {
  const url = parseHttpsUrl(text);
  return url && isZorbelAuthAuthorityHostname(url.hostname) ? url : undefined;
}

function matchesPathPrefix({ pathname }: URL, prefixes: readonly string[]): boolean {
  // Prefixes match whole path segments: "/settings" covers "/settings/profile" but not
  // "/settings-old". The path is lowered first, so the lists must be in lower case.
  const path = pathname.toLowerCase();
  return prefixes.some((prefix) => path === prefix || path.startsWith(`${prefix}/`));
}

export function isOnboardingUrl(text: string, { page, authorityHost }: OnboardingLane): boolean {
  const url = parseHttpsUrl(text);
  return url?.hostname === authorityHost && matchesPathPrefix(url, ONBOARDING_PATH_PREFIXES[page]);
}

/**
 * The host is not looked at, so callers must already know whose page it is.
 */
export function isWebSignInUrl(text: string): boolean {
  const url = parseHttpsUrl(text);
  return url !== undefined && matchesPathPrefix(url, WEB_SIGN_IN_PATH_PREFIXES);
}

/** Returns the label of a workspace host, which is exactly one label under an auth root. */
export function getWorkspaceSubdomain(text: string): string | undefined {
  const host = parseHttpsUrl(text)?.hostname;
  if (!host || isZorbelNonWorkspaceServiceHostname(host)) return undefined;
  const [label, ...parent] = host.split(".");
  // With the root "root.test", "acme.root.test" leaves the parent "root.test" and returns "acme",
  // while "a.b.root.test" leaves "b.root.test" and fails. A host without a root fails too, since a
  // joined string never equals undefined.
  return label && parent.join(".") === getZorbelAuthRootDomainForHostname(host) ? label : undefined;
}
