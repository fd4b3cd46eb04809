const ignore = () => {};

/**
 * Orders all changes to the cookies and storage of partitions. The mutations of one partition run one at a
 * time. An all-partitions mutation runs alone, after everything that was queued before it.
 */
export function createPartitionMutationQueue() {
  /** The tails never reject, so that a failed mutation does not stop the ones behind it. */
  const workspacePartitionMutationTails = new Map<string, Promise<void>>();
  let allWorkspacePartitionsMutationTail = Promise.resolve();
  let workspacePartitionMutationGeneration = 0;
  /** The generation of each partition's latest mutation, until an all-partitions mutation has covered it. */
  const admittedWorkspacePartitionGenerations = new Map<string, number>();
  const admittedWorkspacePartitionUserHashes = new Map<string, Set<string>>();

  function runWorkspacePartitionMutation<Result>(
    partition: string,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    workspacePartitionMutationGeneration += 1;
    admittedWorkspacePartitionGenerations.set(partition, workspacePartitionMutationGeneration);
    const result = Promise.all([
      workspacePartitionMutationTails.get(partition),
      allWorkspacePartitionsMutationTail,
    ]).then(() => operation());
    const tail: Promise<void> = result.then(ignore, ignore).then(() => {
      if (workspacePartitionMutationTails.get(partition) === tail)
        workspacePartitionMutationTails.delete(partition);
    });
    workspacePartitionMutationTails.set(partition, tail);
    return result;
  }

  function runAllWorkspacePartitionsMutation<Result>(
    operation: (admittedPartitions: string[]) => Promise<Result>,
  ): Promise<Result> {
    const queuedAt = workspacePartitionMutationGeneration;
    const result = Promise.all([
      allWorkspacePartitionsMutationTail,
      ...workspacePartitionMutationTails.values(),
    ]).then(async () => {
      const value = await operation([...admittedWorkspacePartitionGenerations.keys()]);
      // A partition with a later mutation stays admitted, because that mutation has yet to run.
      for (const [partition, latest] of admittedWorkspacePartitionGenerations) {
        if (latest <= queuedAt) admittedWorkspacePartitionGenerations.delete(partition);
      }
      return value;
    });
    allWorkspacePartitionsMutationTail = result.then(ignore, ignore);
    return result;
  }

  /** Records, for the rest of this run, that the partition may hold a session of the account. */
  function admitWorkspacePartitionIdentity(partition: string, userHash: string): void {
    admittedWorkspacePartitionUserHashes.set(
      partition,
      (admittedWorkspacePartitionUserHashes.get(partition) ?? new Set<string>()).add(userHash),
    );
  }

  return {
    runWorkspacePartitionMutation,
    runAllWorkspacePartitionsMutation,
    admitWorkspacePartitionIdentity,
    getWorkspacePartitionMutationGeneration: () => workspacePartitionMutationGeneration,
    getAdmittedWorkspacePartitionsForUserHash: (userHash: string) =>
      [...admittedWorkspacePartitionUserHashes]
        .filter(([, hashes]) => hashes.has(userHash))
        .map(([partition]) => partition),
    getWorkspacePartitionsOfAllAccounts: () => [...admittedWorkspacePartitionUserHashes.keys()],
  };
}

export const {
  runWorkspacePartitionMutation,
  runAllWorkspacePartitionsMutation,
  admitWorkspacePartitionIdentity,
  getWorkspacePartitionMutationGeneration,
  getAdmittedWorkspacePartitionsForUserHash,
  getWorkspacePartitionsOfAllAccounts,
} = createPartitionMutationQueue();
