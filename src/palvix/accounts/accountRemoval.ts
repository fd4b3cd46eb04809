import type { ActionPayloads } from "../../store/actionPayloads.shared.ts";
import { PALVIX_ACCOUNT_DISCONNECTED } from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { clearWorkspaceOnboardingSession } from "../onboarding/onboardingView.ts";
import { abortWorkspaceHandoffs } from "../partitions/handoff/handoffRequest.ts";
import {
  clearServerPartitions,
  getAccountDisconnectPartitions,
} from "../partitions/storage/clearPartitions.ts";
import { forgetRotatedAccessToken } from "../tokens/rotatedAccessTokens.ts";
import { suspendWorkspaceAuthSeeding } from "../tokens/seedAuthority.ts";
import { commitAccountAction, type RequestingPage } from "./accountCommit.ts";

export type Disconnection = ActionPayloads[typeof PALVIX_ACCOUNT_DISCONNECTED];

/** Runs `work` while no refresh, seeding or handoff of the account (or of any account) can write anything. */
export async function withAccountWorkStopped<Result>(
  userHash: string | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  const resume = suspendWorkspaceAuthSeeding(userHash);
  try {
    abortWorkspaceHandoffs(userHash);
    return await work();
  } finally {
    resume();
  }
}

/** Clears the account's partitions, then removes it from the state. */
export async function removeAccountLocally(
  page: RequestingPage | undefined,
  payload: Disconnection,
  partitions: readonly string[] = [],
): Promise<void> {
  const { userHash } = payload;
  await Promise.all([
    clearServerPartitions(getAccountDisconnectPartitions({ partitions, userHash })),
    clearWorkspaceOnboardingSession([userHash]),
  ]);
  commitAccountAction({ type: PALVIX_ACCOUNT_DISCONNECTED, payload }, page);
  forgetRotatedAccessToken(userHash);
}

export function getPartitionsOfAccount(owner: string): string[] {
  const { palvix, servers } = getState();
  return [...palvix.workspaces, ...servers].flatMap(({ accountUserHash, partition }) =>
    accountUserHash === owner && partition ? [partition] : [],
  );
}
