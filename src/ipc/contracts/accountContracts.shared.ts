/*
 * Describes what may cross the IPC boundary for sign-in, sign-out and account sessions. The
 * schemas are functions that `contract` receives uncalled and runs when a channel's `args` or
 * `result` is first read; reading either one builds both. Builders used in more than one place are
 * wrapped in `once`, and the others serve a single channel. The table is itself a function, which
 * `desktopIpcContracts` calls and spreads into the full channel list, so a channel name repeated
 * in a later table would replace the entry here.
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
  openRecord,
  palvixAccessToken,
  positiveInteger,
  strictRecord,
  successResult,
  text,
  textLike,
  trimmedText,
  workspacePartition,
} from "../schemas.shared.ts";

const rootDomain = () => trimmedText(1, 253);
/**
 * Any other provider name fails validation before a sign-in can start from parsed arguments.
 */
const signInProvider = () => z.enum(["apple", "zorbel", "google", "microsoft", "passkey"]);

/** The account fields that a page may see. Refresh tokens stay in the main process. */
const rendererAuth = once(() => ({
  accessToken: palvixAccessToken(),
  email: email(),
  expiresAt: positiveInteger(),
  userHash: id(),
}));

/**
 * The order matters: `email` comes after the spread, so the nullable version replaces the required
 * one from `rendererAuth`.
 */
const signInResult = () =>
  openRecord({
    ...rendererAuth(),
    email: z.nullable(email()),
    pendingLoginId: z.optional(id()),
  });

/**
 * Unlike a sign-in result, this must have a `pendingLoginId`, while the email may still be null.
 */
const pendingRendererAuth = () =>
  openRecord({ ...rendererAuth(), email: z.nullable(email()), pendingLoginId: id() });

/**
 * Keeps the non-null `email` from `rendererAuth`, so a pending login can be updated without an
 * email but not committed without one.
 */
const committablePendingRendererAuth = () => openRecord({ ...rendererAuth(), pendingLoginId: id() });

/**
 * Only `type` is checked. The payload may be anything or absent, and extra keys such as `meta` are
 * passed on unchanged.
 */
const authAction = () => openRecord({ type: id(), payload: z.optional(z.unknown()) });
/**
 * Both names are optional, so a bare `{ success: false }` is a valid reply.
 */
const authActionResult = () =>
  openRecord({
    success: z.boolean(),
    committedType: z.optional(id()),
    disconnectedUserHash: z.optional(id()),
  });

/**
 * Limits both network suspension and account disconnection to 1000 partitions per call.
 */
const partitions = once(() => list(workspacePartition(), 1000));

const networkSuspension = () =>
  strictRecord({ owner: text(1, 128), partitions: partitions(), suspended: z.boolean() });

/**
 * Only `userHash` is required, so a session can be requested without an access token or a pending
 * login.
 */
const authSessionRequest = () =>
  strictRecord({
    accessToken: z.optional(palvixAccessToken()),
    pendingLoginId: z.optional(id()),
    userHash: id(),
  });
const accountsRequest = () => strictRecord({ userHash: id(), pendingLoginId: z.optional(id()) });
const disconnection = () => strictRecord({ userHash: id(), partitions: partitions() });

/**
 * Shared by the sign-out replies and the retry reply, so a new outcome added here becomes valid in
 * both.
 */
const revocationOutcome = once(() => z.enum(["complete", "pending", "credential-rejected"]));
const signOutResult = once(() =>
  strictRecord({ success: z.boolean(), remoteRevocation: revocationOutcome() }),
);
const revocationState = () =>
  strictRecord({ state: revocationOutcome(), pendingCount: nonNegativeInteger() });
/**
 * Lists the outcomes of `revocationOutcome` except "complete", which is not an incomplete
 * sign-out. The list is separate, so a new outcome has to be added here too.
 */
const incompleteSignOut = () => strictRecord({ reason: z.enum(["pending", "credential-rejected"]) });

/**
 * `scope` selects the variant, and both variants are strict: "all" with an email is refused, and
 * so is "account" without one. The email is only checked for its length after the usual text
 * rules, so "ana" passes.
 */
const signOutConfirmation = () =>
  z.discriminatedUnion("scope", [
    z.strictObject({ scope: z.literal("all") }),
    z.strictObject({ scope: z.literal("account"), email: trimmedText(1, 320) }),
  ]);

/**
 * Shared by the open and start channels, which take the same page but reply with different shapes.
 */
const workspaceOnboardingPage = once(() =>
  strictRecord({ page: z.enum(["create-workspace", "account-settings"]) }),
);

/**
 * `userHash` has its own pattern here, with at most 31 letters, digits, underscores or hyphens,
 * instead of the `id` schema used elsewhere in the file.
 */
const workspaceSeed = () =>
  strictRecord({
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
 * A list of 10,000 seeds passes and one of 10,001 fails as a whole; the list is not cut to fit.
 */
const workspaceSeeds = () =>
  strictRecord({ pendingLoginId: z.optional(id()), workspaces: list(workspaceSeed(), 10_000) });

/** Channels for sign-in, sign-out and account sessions. */
export const accountContracts = () => ({
  /** Sign-in uses the stored root domain, not the one passed here. */
  "palvix/oauth-auth": contract([rootDomain, signInProvider], signInResult),
  "palvix/oauth-auth-cancel": contract(noArgs, successResult),
  "palvix/oauth-copy-sign-in-link": contract(noArgs, successResult),
  "palvix/pending-login-update": contract([pendingRendererAuth], successResult),
  "palvix/pending-login-commit": contract([committablePendingRendererAuth], successResult),
  /** A store action that must be on disk before it is dispatched. */
  "palvix/commit-auth-action": contract([authAction], authActionResult),

  "palvix/api-resolve-auth-session": contract([authSessionRequest], apiResult),
  "palvix/api-get-accounts": contract([accountsRequest], apiResult),
  "palvix/has-refresh-authority": contract(noArgs, () => strictRecord({ hasRefreshAuthority: z.boolean() })),
  "palvix/set-workspace-auth-network-suspended": contract([networkSuspension], successResult),
  /** The main process adds the refresh tokens. */
  "palvix/seed-workspace-auth": contract([workspaceSeeds], z.unknown),

  "palvix/confirm-sign-out": contract([signOutConfirmation], () => strictRecord({ confirmed: z.boolean() })),
  "palvix/disconnect-account": contract([disconnection], signOutResult),
  "palvix/logout-all": contract(noArgs, signOutResult),
  "palvix/retry-session-revocations": contract(noArgs, revocationState),
  "palvix/report-sign-out-failure": contract(noArgs),
  "palvix/report-remote-sign-out-incomplete": contract([incompleteSignOut]),

  "palvix/open-workspace-onboarding": contract([workspaceOnboardingPage], () =>
    strictRecord({ success: z.boolean() }),
  ),
  "palvix/start-workspace-onboarding": contract([workspaceOnboardingPage], () =>
    openRecord({ ok: z.boolean(), code: z.optional(z.string()) }),
  ),
  "palvix/stop-workspace-onboarding": contract(noArgs, successResult),
  "palvix/prewarm-workspace-onboarding": contract(noArgs, successResult),
});
