import * as z from "zod/mini";
import { USER_HASH_PATTERN } from "./tokenClaims.shared.ts";

const positiveInteger = z.int().check(z.positive());

const workspaceUserSchema = z.looseObject({
  workspace_user_id: positiveInteger,
  is_owner: z.boolean(),
  unread_notification_count: z.number(),
  unread_message_count: z.nullish(z.number()),
  order: z.nullish(z.number()),
  workspace: z.looseObject({
    workspace_id: positiveInteger,
    name: z.string(),
    subdomain: z.string(),
    domain: z.nullish(z.string()),
    custom_domain: z.nullish(z.string()),
    server: z.nullish(z.looseObject({ url: z.string() })),
    logomark: z.nullish(z.looseObject({ full_path: z.string() })),
  }),
});

/** An account's membership of one workspace, as the service lists it. */
export type WorkspaceUserRecord = z.output<typeof workspaceUserSchema>;

export function isWorkspaceUserRecord(value: unknown): value is WorkspaceUserRecord {
  return workspaceUserSchema.safeParse(value).success;
}

const bootstrapAccountSchema = z.looseObject({
  user_hash: z.string().check(z.regex(USER_HASH_PATTERN)),
  email: z.string(),
  workspace_user: z.pipe(
    z.array(z.unknown()),
    z.transform((records) => records.filter(isWorkspaceUserRecord)),
  ),
});

export type BootstrapAccount = z.output<typeof bootstrapAccountSchema>;

/** The accounts that an access token may use, with their workspaces. */
export interface PalvixAccountList {
  readonly success: true;
  readonly data: { readonly accounts: readonly BootstrapAccount[] };
}

/** Drops malformed accounts and memberships, so that one bad record does not hide all the others. */
export function parseBootstrapAccounts(accounts: readonly unknown[]): BootstrapAccount[] {
  return accounts.flatMap((account) => bootstrapAccountSchema.safeParse(account).data ?? []);
}
