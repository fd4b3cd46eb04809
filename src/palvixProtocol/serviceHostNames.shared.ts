/**
 * The service's host names. To build for another installation, change them here and in the entitlements in
 * packaging/. The rules in servers/serviceHosts.shared.ts depend on how the names relate, not on their values.
 * In development and tests, `service/` answers for both auth roots and all their subdomains.
 */
export const PRODUCTION_ROOT = "palvix.example";
export const DEVELOPMENT_ROOT = "palvix.test";
export const SIBLING_ROOT = "quorvane.example";
/** Alias domain: a link to a host under it refers to the same host under `PRODUCTION_ROOT`. */
export const SECOND_LINK_DOMAIN = "palvix-links.example";

export const REGIONAL_AUTHORITY = `eu.${PRODUCTION_ROOT}`;
export const RETIRED_REGIONAL_ROOTS = [`us.${PRODUCTION_ROOT}`, `ap.${PRODUCTION_ROOT}`] as const;

export const PRODUCTION_API_HOST = `api.${PRODUCTION_ROOT}`;
export const DEVELOPMENT_API_HOST = `api.${DEVELOPMENT_ROOT}`;
export const DOCUMENTATION_HOSTS = [`guide.${PRODUCTION_ROOT}`, `learn.${PRODUCTION_ROOT}`] as const;

/** Subdomain labels that the service reserves. */
export const RESERVED_LABELS = [
  "eu",
  "us",
  "ap",
  "team",
  "labs",
  "api",
  "app",
  "assets",
  "auth",
  "billing",
  "errors",
  "cdn",
  "docs",
  "files",
  "help",
  "login",
  "mail",
  "media",
  "notifier",
  "sockets",
  "static",
  "status",
  "updates",
  "www",
] as const;

/** Reserved labels that are nevertheless workspaces when directly under `PRODUCTION_ROOT`. */
export const PRODUCTION_LABEL_EXCEPTIONS = ["team", "labs"] as const;

/** Exact hosts under the development root that are never workspaces. */
export const RESERVED_DEVELOPMENT_HOSTS = ["team", "labs", "api", "app", "assets", "auth", "cdn", "www"].map(
  (label) => `${label}.${DEVELOPMENT_ROOT}`,
);
