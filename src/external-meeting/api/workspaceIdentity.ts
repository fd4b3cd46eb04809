import type { WorkspaceTarget } from "./workspaceTarget.ts";

/**
 * Names a workspace of one account. Compare identities after an `await`: unlike a target, an identity does not
 * change with the workspace's record.
 */
export interface WorkspaceIdentity {
  readonly serverId: string;
  readonly partition: string;
  readonly accountUserHash: string;
}

/** Returns undefined if the server and the workspace's record are incomplete or contradict each other. */
export function getWorkspaceIdentity({
  workspace,
  server,
  serverId,
}: WorkspaceTarget): WorkspaceIdentity | undefined {
  const agreeOn = (field: "partition" | "accountUserHash") => {
    const [own, recorded] = [server[field], workspace[field]];
    return own && recorded && own !== recorded ? undefined : own || recorded;
  };
  const partition = agreeOn("partition");
  const accountUserHash = agreeOn("accountUserHash");
  return serverId && partition && accountUserHash ? { serverId, partition, accountUserHash } : undefined;
}

export function getWorkspaceIdentityKey({ serverId, partition, accountUserHash }: WorkspaceIdentity): string {
  return JSON.stringify([serverId, partition, accountUserHash]);
}

export function areWorkspaceIdentitiesEqual(left: WorkspaceIdentity, right: WorkspaceIdentity): boolean {
  return getWorkspaceIdentityKey(left) === getWorkspaceIdentityKey(right);
}
