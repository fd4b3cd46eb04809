import {
  DEVELOPMENT_ROOT,
  PRODUCTION_ROOT,
  REGIONAL_AUTHORITY,
} from "../src/palvixProtocol/serviceHostNames.shared.ts";

/** The environments that the service plays. They share users and workspaces, but not sessions. */
export const AUTH_ROOTS: readonly string[] = [DEVELOPMENT_ROOT, PRODUCTION_ROOT];

/** Most specific first, because the regional authority is itself a subdomain of a root. */
const AUTHORITIES = [
  { authority: REGIONAL_AUTHORITY, root: PRODUCTION_ROOT },
  ...AUTH_ROOTS.map((root) => ({ authority: root, root })),
];

export const SERVED_HOST_PATTERNS = AUTHORITIES.flatMap(({ authority }) => [authority, `*.${authority}`]);

export interface ServedHost {
  readonly root: string;
  readonly authority: string;
  /** The workspace's label, or undefined on the authority itself. */
  readonly label?: string;
}

export function parseServedHost(hostname: string): ServedHost | undefined {
  for (const served of AUTHORITIES) {
    if (hostname === served.authority) return served;
    if (hostname.endsWith(`.${served.authority}`))
      return { ...served, label: hostname.slice(0, -served.authority.length - 1) };
  }
  return undefined;
}

/** Returns the authority under which a workspace is served. Only production has a second region. */
export function getWorkspaceAuthority(
  { isRegional }: { readonly isRegional?: boolean },
  root: string,
): string {
  return isRegional && root === PRODUCTION_ROOT ? REGIONAL_AUTHORITY : root;
}
