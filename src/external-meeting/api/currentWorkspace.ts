import { getState } from "../../store/store.shared.ts";
import {
  areWorkspaceIdentitiesEqual,
  getWorkspaceIdentity,
  type WorkspaceIdentity,
} from "./workspaceIdentity.ts";
import { resolveExternalMeetingWorkspaceTarget, type WorkspaceTarget } from "./workspaceTarget.ts";

interface CurrentWorkspace extends WorkspaceTarget {
  readonly identity: WorkspaceIdentity;
}

/**
 * Returns the workspace with this identity, or without one the workspace that the user is in. Returns undefined
 * if it is gone, or belongs to another account by now.
 */
export function resolveCurrentWorkspaceTarget(expected?: WorkspaceIdentity): CurrentWorkspace | undefined {
  const target = resolveExternalMeetingWorkspaceTarget(getState(), expected?.serverId);
  const identity = target && getWorkspaceIdentity(target);
  if (!identity || (expected && !areWorkspaceIdentitiesEqual(identity, expected))) return undefined;
  return { ...target, identity };
}

export function isWorkspaceIdentityCurrent(identity: WorkspaceIdentity): boolean {
  return resolveCurrentWorkspaceTarget(identity) !== undefined;
}
