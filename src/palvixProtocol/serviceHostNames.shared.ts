/**
 * The service's host names. A build for another installation of the service changes this file alone;
 * the rules over these names (serviceHosts.shared.ts) depend on their relations, not on their values.
 */
export const PRODUCTION_ROOT = "palvix.example";
/** `service/` answers for this root and everything under it. */
export const DEVELOPMENT_ROOT = "palvix.test";
export const SIBLING_ROOT = "quorvane.example";
/** Links under it mean the same host under the production root. */
export const SECOND_LINK_DOMAIN = "palvix-links.example";

export const REGIONAL_AUTHORITY = `eu.${PRODUCTION_ROOT}`;
export const RETIRED_REGIONAL_ROOTS = [`us.${PRODUCTION_ROOT}`, `ap.${PRODUCTION_ROOT}`] as const;

export const PRODUCTION_API_HOST = `api.${PRODUCTION_ROOT}`;
export const DEVELOPMENT_API_HOST = `api.${DEVELOPMENT_ROOT}`;
export const DOCUMENTATION_HOSTS = [`guide.${PRODUCTION_ROOT}`, `learn.${PRODUCTION_ROOT}`] as const;

/** First labels that the service keeps for itself. */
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

/** Reserved labels that are workspaces all the same when they stand directly under the production root. */
export const PRODUCTION_LABEL_EXCEPTIONS = ["team", "labs"] as const;

/** Exact hosts under the development root that are never workspaces. */
export const RESERVED_DEVELOPMENT_HOSTS = ["team", "labs", "api", "app", "assets", "auth", "cdn", "www"].map(
  (label) => `${label}.${DEVELOPMENT_ROOT}`,
);
