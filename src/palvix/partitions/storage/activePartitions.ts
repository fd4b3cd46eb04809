import { memoizeByObject } from "../../../lang/memoize.shared.ts";
import type { RootState } from "../../../store/rootState.shared.ts";
import { getState, select } from "../../../store/store.shared.ts";
import { selectRetainedWorkspaceOnboardingPartitions } from "../../onboarding/onboardingPartitions.ts";

const listPartitions = memoizeByObject((servers: RootState["servers"]) =>
  memoizeByObject((workspaces: RootState["palvix"]["workspaces"]): readonly string[] =>
    [...servers, ...workspaces].flatMap(({ partition }) => partition || []),
  ),
);

/** Returns the same array for as long as the servers and the account's workspaces are unchanged. */
export function selectActivePersistPartitions({ servers, palvix }: RootState): readonly string[] {
  return listPartitions(servers)(palvix.workspaces);
}

/**
 * The partitions of all workspaces and of the accounts' onboarding pages. A hidden workspace keeps its data,
 * because the user can show it again.
 */
export function getPartitionsInUse(): string[] {
  return [
    ...select(selectActivePersistPartitions),
    ...getState().palvix.hiddenWorkspaces.map(({ partition }) => partition),
    ...selectRetainedWorkspaceOnboardingPartitions(),
  ];
}
