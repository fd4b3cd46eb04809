/** The partitions whose requests are cancelled during a sign-in. Written only by the network suspension. */
export const networkSuspendedWorkspacePartitions = new Set<string>();

export function isWorkspacePartitionNetworkSuspended(partition: string): boolean {
  return networkSuspendedWorkspacePartitions.has(partition);
}
