const ignore = () => {};

/**
 * Orders all changes to the cookies and storage of partitions. The mutations of one partition run one at a
 * time. An all-partitions mutation runs alone, after everything that was queued before it.
 */
export function createPartitionMutationQueue() {
  /** The tails never reject, so that a failed mutation does not stop the ones behind it. */
  const tails = new Map<string, Promise<void>>();
  let allPartitionsTail = Promise.resolve();
  let generation = 0;
  /** The generation of each partition's latest mutation, until an all-partitions mutation has covered it. */
  const admittedGenerations = new Map<string, number>();
  const admittedUserHashes = new Map<string, Set<string>>();

  function runWorkspacePartitionMutation<Result>(
    partition: string,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    generation += 1;
    admittedGenerations.set(partition, generation);
    const result = Promise.all([tails.get(partition), allPartitionsTail]).then(() => operation());
    const tail: Promise<void> = result.then(ignore, ignore).then(() => {
      if (tails.get(partition) === tail) tails.delete(partition);
    });
    tails.set(partition, tail);
    return result;
  }

  function runAllWorkspacePartitionsMutation<Result>(
    operation: (admittedPartitions: string[]) => Promise<Result>,
  ): Promise<Result> {
    const queuedAt = generation;
    const result = Promise.all([allPartitionsTail, ...tails.values()]).then(async () => {
      const value = await operation([...admittedGenerations.keys()]);
      // A partition with a later mutation stays admitted, because that mutation has yet to run.
      for (const [partition, latest] of admittedGenerations) {
        if (latest <= queuedAt) admittedGenerations.delete(partition);
      }
      return value;
    });
    allPartitionsTail = result.then(ignore, ignore);
    return result;
  }

  /** Records, for the rest of this run, that the partition may hold a session of the account. */
  function admitWorkspacePartitionIdentity(partition: string, userHash: string): void {
    admittedUserHashes.set(partition, (admittedUserHashes.get(partition) ?? new Set<string>()).add(userHash));
  }

  return {
    runWorkspacePartitionMutation,
    runAllWorkspacePartitionsMutation,
    admitWorkspacePartitionIdentity,
    getWorkspacePartitionMutationGeneration: () => generation,
    getAdmittedWorkspacePartitionsForUserHash: (userHash: string) =>
      [...admittedUserHashes].filter(([, hashes]) => hashes.has(userHash)).map(([partition]) => partition),
    getWorkspacePartitionsOfAllAccounts: () => [...admittedUserHashes.keys()],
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
