/*
 * Builds account lists and request results for tests, from defaults that the caller can override.
 */
import type {
  PalvixAccountList,
  WorkspaceUserRecord,
} from "../../palvixProtocol/bootstrapAccounts.shared.ts";

export function createMembership(
  id: number,
  workspace: Partial<WorkspaceUserRecord["workspace"]>,
  fields: Partial<WorkspaceUserRecord> = {},
): WorkspaceUserRecord {
  // `workspace` is merged into the default workspace, but a `workspace` inside `fields` replaces
  // the merged one entirely, default names included.
  return {
    workspace_user_id: id,
    is_owner: false,
    unread_notification_count: 0,
    workspace: { workspace_id: id, name: "Larkspur Studio", subdomain: "larkspur", ...workspace },
    ...fields,
  };
}

/** Takes the memberships by user hash. */
export function createAccountList(memberships: Record<string, WorkspaceUserRecord[]>): PalvixAccountList {
  const accounts = Object.entries(memberships).map(([userHash, records]) => ({
    user_hash: userHash,
    email: `${userHash}@mail.example`,
    workspace_user: records,
  }));
  return { success: true, data: { accounts } };
}

export const apiSuccess = (value: unknown) => ({ ok: true, value });

/**
 * Without a `code`, the key still exists with the value undefined, which a strict deep comparison
 * distinguishes from a missing key.
 */
export const apiFailure = (status: number, code?: string) => ({
  ok: false,
  error: { message: "Refused", status, code },
});
