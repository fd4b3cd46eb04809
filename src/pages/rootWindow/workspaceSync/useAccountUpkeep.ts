/*
 * Starts and stops the background work for accounts as the signed-in state changes. Store
 * selectors supply the inputs, and the effects pass them to long-running tasks whose undo
 * functions serve as the effect clean-ups. A task therefore stops when its dependencies change or
 * the component unmounts.
 */
import { useEffect, useRef, useState } from "react";
import { haveSameFields } from "../../../lang/records.shared.ts";
import { PALVIX_LOGIN_FAILED } from "../../../store/actions.shared.ts";
import { getState } from "../../../store/store.shared.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { pageDispatch } from "../pageDispatch.ts";
import { loginFlowActiveAtom } from "../signIn/loginCompletion.ts";
import { useRootStateSelector } from "../useStore.ts";
import { completeLogin, workspaceSync } from "./accountServices.ts";
import { selectActiveAccountHasServer } from "./accountWorkspaces.ts";
import { AuthUpkeep, selectAuthUpkeepInputs } from "./authUpkeep.ts";
import {
  answerSyncRequests,
  completePendingLogin,
  completeWorkspaceLogins,
  retryRevocationsWhenOnline,
  selectFirstWorkspaceOf,
} from "./upkeepTasks.ts";

/** Keeps the accounts signed in and their workspaces up to date, without the user's help. */
export function useAccountUpkeep(): void {
  // The initializer runs on mount, so one instance lives through all renders and can keep its
  // state between evaluations.
  const [authUpkeep] = useState(() => new AuthUpkeep(workspaceSync));
  const inputs = useRootStateSelector(selectAuthUpkeepInputs, haveSameFields);
  const { isAuthenticated, userHash } = inputs;
  // The effect below depends on the id alone, because a token rotation replaces the record and
  // would otherwise restart the retry loop and its back-off.
  const pendingLoginId = inputs.pendingLogin?.pendingLoginId;
  const isLoginFlowActive = useAtomValue(loginFlowActiveAtom);

  // Runs once on mount, so it cannot cancel a sign-in that the user starts later.
  useEffect(endOrphanedLoading, []);
  useEffect(retryRevocationsWhenOnline, []);
  useEffect(() => authUpkeep.evaluate(inputs), [authUpkeep, inputs]);
  useEffect(() => completeWorkspaceLogins(completeLogin), []);
  // Nothing is retried while a sign-in flow is active. When the flow ends with the record still
  // pending, the effect runs again and starts the loop.
  useEffect(
    () =>
      pendingLoginId && !isLoginFlowActive ? completePendingLogin(pendingLoginId, completeLogin) : undefined,
    [pendingLoginId, isLoginFlowActive],
  );
  useEffect(
    () => (isAuthenticated ? answerSyncRequests(workspaceSync.syncWorkspaces) : undefined),
    [isAuthenticated],
  );
  useFirstWorkspace(isAuthenticated ? userHash : null);
}

/**
 * If the previous page crashed or was reloaded during a sign-in, the store still says that one is loading,
 * which would disable the sign-in screen until Zorbel restarts.
 */
function endOrphanedLoading(): void {
  if (getState().palvix.isLoading) pageDispatch({ type: PALVIX_LOGIN_FAILED, payload: { error: "" } });
}

function useFirstWorkspace(userHash: string | null): void {
  const hasServer = useRootStateSelector(selectActiveAccountHasServer);
  const awaitedAccount = useRef<string>(null);
  useEffect(() => {
    // The comparison must come before the ref is overwritten. With no server, "mara" is
    // remembered; when her first server arrives, the ref still holds "mara" and the workspace is
    // selected. If a server exists on mount, the ref is null and the view stays as it is.
    if (hasServer && userHash && userHash === awaitedAccount.current) selectFirstWorkspaceOf(userHash);
    awaitedAccount.current = hasServer ? null : userHash;
  }, [hasServer, userHash]);
}
