/* Decides which URLs a stored shell document may answer, and which document that is. */

export const SHELL_PATTERN = /^(?:\/|(?:\/(?:\*|[A-Za-z0-9_-]+))+)$/;

/** A group adopts a build only once these documents are stored. */
export const SHELL_PINNED_DOCUMENTS: readonly string[] = ["/start"];

/** First path segments that only the service can answer: its API, sign-in and metadata. */
const DOCUMENT_DENY_SEGMENTS: ReadonlySet<string> = new Set([
  "api",
  "_next",
  "ws",
  "rtc",
  "auth",
  "oauth",
  "callback",
  "sso",
  "login",
  "sign-up",
  "instant-authentication",
  "confirm",
  "check-email",
  "app-auth-callback",
  "accounts",
  "set-password",
  "connect",
  "open-in-desktop",
  "integration",
  "integration-complete",
  "update-required",
  "version.json",
  "app-shell-precache.json",
  "firebase-messaging-sw.js",
  "manifest.json",
]);

const DOCUMENT_AUTH_PARAMS = [
  "code",
  "state",
  "token",
  "access_token",
  "id_token",
  "error",
  "otp",
  "key",
  "ticket",
];

/** Marks a request for a route's data rather than its document. */
const ROUTE_DATA_PARAM = "_rsc";
const FILE_EXTENSION = /\.[a-z0-9]+$/i;

const splitPath = (path: string) => path.split("/").filter(Boolean);

/** Returns the first pattern that matches. A "*" stands for exactly one segment. */
export function matchShell(patterns: readonly string[], path: string): string | undefined {
  const segments = splitPath(path);
  return patterns.find((pattern) => {
    const parts = splitPath(pattern);
    return (
      parts.length === segments.length && parts.every((part, at) => part === "*" || part === segments[at])
    );
  });
}

/** Returns the path at which the service publishes a pattern's document. */
export function shellFetchPath(pattern: string): string {
  return pattern.replaceAll("*", "__static");
}

function normalizeShellPathname(rawPath: string): string | undefined {
  try {
    const segments = splitPath(decodeURIComponent(rawPath));
    const isUnsafe = segments.some(
      (segment) => segment === "." || segment === ".." || segment.includes("\\"),
    );
    return isUnsafe ? undefined : `/${segments.join("/")}`;
  } catch {
    return undefined;
  }
}

export function shellDocumentPathname(url: URL): string {
  return normalizeShellPathname(url.pathname) ?? "/";
}

export function isShellDocumentUrl({ pathname, searchParams }: URL): boolean {
  const path = normalizeShellPathname(pathname);
  if (path === undefined) return false;
  const [first = ""] = splitPath(path);
  if (DOCUMENT_DENY_SEGMENTS.has(first.toLowerCase()) || FILE_EXTENSION.test(path)) return false;
  return ![ROUTE_DATA_PARAM, ...DOCUMENT_AUTH_PARAMS].some((name) => searchParams.has(name));
}
