import {
  DEVELOPMENT_ROOT,
  PRODUCTION_ROOT,
  REGIONAL_AUTHORITY,
  RETIRED_REGIONAL_ROOTS,
  SIBLING_ROOT,
} from "../../palvixProtocol/serviceHostNames.shared.ts";
import { getZorbelWorkspaceOriginIdentity } from "../../servers/serviceHosts.shared.ts";

/** All workspaces under one root share a web shell. A root must come before the domain it lies under. */
export const SHELL_GROUP_ROOTS = [
  REGIONAL_AUTHORITY,
  RETIRED_REGIONAL_ROOTS[0],
  PRODUCTION_ROOT,
  DEVELOPMENT_ROOT,
  SIBLING_ROOT,
] as const;

/** A group is named by its root, which is also its folder name. */
export type ShellGroup = (typeof SHELL_GROUP_ROOTS)[number];

function resolveShellGroup(hostname: string): ShellGroup | undefined {
  const host = hostname.trim().toLowerCase();
  return SHELL_GROUP_ROOTS.find((root) => host === root || host.endsWith(`.${root}`));
}

/** Returns undefined unless the URL is on a workspace origin. The cache never touches other URLs. */
export function resolveEligibleShellGroup(url: URL): ShellGroup | undefined {
  return getZorbelWorkspaceOriginIdentity(url.origin) ? resolveShellGroup(url.hostname) : undefined;
}
