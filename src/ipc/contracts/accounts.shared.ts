/*
 * Defines the account channels as a plain object, so the `contract` calls run when the module
 * loads, while the schemas inside still wait for the first read of `args` or `result`. Requests
 * use strict objects, which refuse unknown keys, except for the login and store-action payloads,
 * which use loose objects and keep them. Fragments needed in several places are wrapped in `once`;
 * the rest are plain builders handed to `contract` uncalled. Calling a builder in the table
 * instead would pass a schema where a function is expected.
 */
import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import {
  apiResult,
  email,
  httpUrl,
  id,
  list,
  noArgs,
  nonNegativeInteger,
  once,
  palvixAccessToken,
  positiveInteger,
  successResult,
  text,
  textLike,
  trimmedText,
  workspacePartition,
} from "../schemas.shared.ts";

/**
 * Takes 1 to 253 characters, so an empty domain is refused.
 */
const rootDomain = () => trimmedText(1, 253);
const signInProvider = () => z.enum(["apple", "zorbel", "google", "microsoft", "passkey"]);

/** The account as a page may hold it: refresh tokens stay in the main process. */
const rendererAuth = once(() => ({
  accessToken: palvixAccessToken(),
  email: email(),
  expiresAt: positiveInteger(),
  userHash: id(),
}));

/**
 * A loose object, so fields beyond these reach the page unchanged. The later `email` key overrides
 * the one in the spread; with the order reversed, a null email would be refused.
 */
const signInResult = () =>
  z.looseObject({
    ...rendererAuth(),
    email: z.nullable(email()),
    pendingLoginId: z.optional(id()),
  });

/**
 * Requires the `pendingLoginId` that ties the update to a login in progress, but accepts a null
 * email.
 */
const pendingRendererAuth = () =>
  z.looseObject({ ...rendererAuth(), email: z.nullable(email()), pendingLoginId: id() });

/**
 * Does not override `email`, so null is refused here although the update schema above accepts it.
 */
const committablePendingRendererAuth = () => z.looseObject({ ...rendererAuth(), pendingLoginId: id() });

/**
 * `{ type: "palvix/logout", payload: 1, meta: [2] }` passes and keeps `meta`, because the object
 * is loose and the payload is unchecked.
 */
const authAction = () => z.looseObject({ type: id(), payload: z.optional(z.unknown()) });
const authActionResult = () =>
  z.looseObject({
    success: z.boolean(),
    committedType: z.optional(id()),
    disconnectedUserHash: z.optional(id()),
  });

/**
 * Building this once lets the suspension and disconnection schemas share one list schema and its
 * limit of 1000.
 */
const partitions = once(() => list(workspacePartition(), 1000));

/**
 * `suspended` is required, so a caller has to state the wanted value; leaving it out does not
 * default to either one.
 */
const networkSuspension = () =>
  z.strictObject({ owner: text(1, 128), partitions: partitions(), suspended: z.boolean() });

/**
 * The object is strict, so a misspelt optional key is reported as an error instead of being
 * ignored.
 */
const authSessionRequest = () =>
  z.strictObject({
    accessToken: z.optional(palvixAccessToken()),
    pendingLoginId: z.optional(id()),
    userHash: id(),
  });
const accountsRequest = () => z.strictObject({ userHash: id(), pendingLoginId: z.optional(id()) });
const disconnection = () => z.strictObject({ userHash: id(), partitions: partitions() });

/**
 * One enum for both sign-out replies and the retry state, which keeps their outcome names the
 * same.
 */
const revocationOutcome = once(() => z.enum(["complete", "pending", "credential-rejected"]));
/**
 * The local `success` flag and the remote outcome are separate fields, so a reply can report
 * success while revocation is still "pending".
 */
const signOutResult = once(() =>
  z.strictObject({ success: z.boolean(), remoteRevocation: revocationOutcome() }),
);
/**
 * `pendingCount` may be 0, which a "complete" state needs if nothing is left.
 */
const revocationState = () =>
  z.strictObject({ state: revocationOutcome(), pendingCount: nonNegativeInteger() });
/**
 * Leaves out "complete", so this report cannot be sent for a revocation that finished.
 */
const incompleteSignOut = () => z.strictObject({ reason: z.enum(["pending", "credential-rejected"]) });

/**
 * The literal in `scope` decides which object applies. `{ scope: "all", email: "ana" }` fails on
 * the extra key, and `{ scope: "none" }` matches neither variant.
 */
const signOutQuestion = () =>
  z.discriminatedUnion("scope", [
    z.strictObject({ scope: z.literal("all") }),
    z.strictObject({ scope: z.literal("account"), email: trimmedText(1, 320) }),
  ]);

/**
 * Adding a page here makes it valid for both opening and starting onboarding.
 */
const workspaceOnboardingPage = once(() =>
  z.strictObject({ page: z.enum(["create-workspace", "account-settings"]) }),
);

/**
 * The pattern is anchored at both ends, so a `userHash` of 31 allowed characters passes, while 32,
 * or a single space or dot, fails. `previousWorkspaceOrigins` may be left out or hold up to 32
 * URLs.
 */
const workspaceSeed = () =>
  z.strictObject({
    forceBrowserSessionRepair: z.optional(z.boolean()),
    partition: workspacePartition(),
    workspaceChatUrl: httpUrl(),
    previousWorkspaceOrigins: z.optional(list(httpUrl(), 32)),
    serverUrl: z.optional(httpUrl()),
    subdomain: text(1, 63),
    userHash: textLike(/^[A-Za-z0-9_-]{1,31}$/),
    workspaceId: z.optional(nonNegativeInteger()),
  });
/**
 * One invalid seed fails the whole call, so a batch is never accepted in part.
 */
const workspaceSeeds = () =>
  z.strictObject({ pendingLoginId: z.optional(id()), workspaces: list(workspaceSeed(), 10_000) });

/** Signing in and out, and the sessions of the accounts. */
export const accountContracts = {
  /** The sign-in runs against the stored root domain, not against the one given here. */
  "palvix/oauth-auth": contract([rootDomain, signInProvider], signInResult),
  "palvix/oauth-auth-cancel": contract(noArgs, successResult),
  "palvix/oauth-copy-sign-in-link": contract(noArgs, successResult),
  "palvix/pending-login-update": contract([pendingRendererAuth], successResult),
  "palvix/pending-login-commit": contract([committablePendingRendererAuth], successResult),
  /** A store action that must be on disk before it is dispatched. */
  "palvix/commit-auth-action": contract([authAction], authActionResult),

  "palvix/api-resolve-auth-session": contract([authSessionRequest], apiResult),
  "palvix/api-get-accounts": contract([accountsRequest], apiResult),
  "palvix/has-refresh-authority": contract(noArgs, () =>
    z.strictObject({ hasRefreshAuthority: z.boolean() }),
  ),
  "palvix/set-workspace-auth-network-suspended": contract([networkSuspension], successResult),
  /** The main process adds the refresh tokens. */
  "palvix/seed-workspace-auth": contract([workspaceSeeds], z.unknown),

  "palvix/confirm-sign-out": contract([signOutQuestion], () => z.strictObject({ confirmed: z.boolean() })),
  "palvix/disconnect-account": contract([disconnection], signOutResult),
  "palvix/logout-all": contract(noArgs, signOutResult),
  "palvix/retry-session-revocations": contract(noArgs, revocationState),
  "palvix/report-sign-out-failure": contract(noArgs),
  "palvix/report-remote-sign-out-incomplete": contract([incompleteSignOut]),

  "palvix/open-workspace-onboarding": contract([workspaceOnboardingPage], () =>
    z.strictObject({ success: z.boolean() }),
  ),
  "palvix/start-workspace-onboarding": contract([workspaceOnboardingPage], () =>
    z.looseObject({ ok: z.boolean(), code: z.optional(z.string()) }),
  ),
  "palvix/stop-workspace-onboarding": contract(noArgs, successResult),
  "palvix/prewarm-workspace-onboarding": contract(noArgs, successResult),
};
