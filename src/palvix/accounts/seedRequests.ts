/*
 * Decides which requested workspaces may be seeded with the main process's own tokens, and passes
 * those on to be seeded. Each workspace is looked up by its user and admitted only if both its
 * access session and its refresh token are usable. The others become failures in the result
 * instead of stopping the run. One set of counters is filled along the way and logged if anything
 * was refused, so that a refusal can be explained without writing tokens to the log.
 */
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  decodeWorkspaceRefreshTokenMetadata,
  isWorkspaceNativeRefreshTokenUsable,
} from "../../palvixProtocol/refreshTokens.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { seedWorkspaceAuthSessions } from "../partitions/seeding.ts";
import type { WorkspaceSeedResult, WorkspaceSessionSeed } from "../partitions/sessionSeed.ts";
import {
  countIdentityMatches,
  getCredentialOfListedUser,
  hasValidAccessSession,
  type MainOwnedCredential,
} from "./mainCredentials.ts";

const logger = createLogger("palvix/ipc");

type SeedRequest = DesktopIpcArgs<"palvix/seed-workspace-auth">[0];

/** Seeds the workspaces that the page lists, with the tokens that the main process holds for them. */
export async function seedRequestedWorkspaces({
  pendingLoginId,
  workspaces,
}: SeedRequest): Promise<WorkspaceSeedResult> {
  // Read once, so that the workspaces and the logged counts are judged against the same state,
  // even if it changes while the seeding is awaited.
  const state = getState().palvix;
  const diagnostics = createSeedAuthorityDiagnostics();
  const seeds: WorkspaceSessionSeed[] = [];
  const refused: WorkspaceSeedResult["failures"][number][] = [];
  for (const workspace of workspaces) {
    const credential = getCredentialOfListedUser(state, workspace.userHash, pendingLoginId);
    if (canSeedWith(credential, diagnostics)) {
      seeds.push({
        ...workspace,
        accessToken: credential.accessToken,
        refreshToken: credential.refreshToken,
      });
    } else {
      const message = "Main-owned Zorbel session is unavailable";
      refused.push({ partition: workspace.partition, cookieName: "<main-auth>", message });
    }
  }
  if (refused.length > 0) {
    logger.warn("Workspace auth seed lacked authority", {
      ...diagnostics,
      workspaceCount: workspaces.length,
      ...countIdentityMatches(state, workspaces),
      pendingRefreshAuthorityPresent: Boolean(state.pendingLogin?.refreshToken),
      activeRefreshAuthorityPresent: Boolean(state.refreshToken),
    });
  }

  const seeded = await seedWorkspaceAuthSessions(seeds);
  // The seeding reports only on the seeds it was given, so refusals must be added here. With three
  // workspaces, one of them eligible and seeded without error, the result is success false with
  // two failures.
  const success = seeded.success && refused.length === 0;
  const failures = [...refused, ...seeded.failures];
  logger.info("Workspace auth seed completed", {
    requestedWorkspaceCount: workspaces.length,
    eligibleWorkspaceCount: seeds.length,
    forcedRepairCount: seeds.filter((seed) => seed.forceBrowserSessionRepair).length,
    pendingLoginMatched:
      pendingLoginId !== undefined && pendingLoginId === state.pendingLogin?.pendingLoginId,
    failureCount: failures.length,
    success,
  });
  return { success, failures };
}

function createSeedAuthorityDiagnostics() {
  return {
    accountMissingCount: 0,
    accessSessionInvalidCount: 0,
    refreshSessionInvalidCount: 0,
    refreshDeliveryBrowserCount: 0,
    refreshDeliveryMissingCount: 0,
    refreshDeliveryNativeCount: 0,
    refreshIdentityMissingCount: 0,
    refreshStructureInvalidCount: 0,
  };
}

type Diagnostics = ReturnType<typeof createSeedAuthorityDiagnostics>;

/** Also counts what it finds in `diagnostics`, since the tokens themselves cannot be logged. */
function canSeedWith(
  credential: MainOwnedCredential | undefined,
  diagnostics: Diagnostics,
): credential is MainOwnedCredential {
  // Traits are counted before the verdict, so the delivery counts also include credentials that
  // pass.
  if (credential?.refreshToken) countRefreshTokenTraits(credential, diagnostics);
  const isAccessValid = credential !== undefined && hasValidAccessSession(credential);
  const isRefreshValid =
    credential !== undefined &&
    isWorkspaceNativeRefreshTokenUsable(credential.refreshToken, credential.userHash);
  // The counters overlap and must not be summed as refusals. One missing credential raises three
  // of them: account missing, access invalid and refresh invalid.
  if (!credential) diagnostics.accountMissingCount += 1;
  if (!isAccessValid) diagnostics.accessSessionInvalidCount += 1;
  if (!isRefreshValid) diagnostics.refreshSessionInvalidCount += 1;
  return isAccessValid && isRefreshValid;
}

function countRefreshTokenTraits(
  { refreshToken, userHash }: MainOwnedCredential,
  diagnostics: Diagnostics,
): void {
  const { refreshDelivery, structurallyValid, userHashes } =
    decodeWorkspaceRefreshTokenMetadata(refreshToken);
  if (refreshDelivery === "native_bearer") diagnostics.refreshDeliveryNativeCount += 1;
  else if (refreshDelivery === "browser_cookie") diagnostics.refreshDeliveryBrowserCount += 1;
  else diagnostics.refreshDeliveryMissingCount += 1;
  if (!structurallyValid) diagnostics.refreshStructureInvalidCount += 1;
  // A refresh token can name several users, so it is enough that this account's user is among
  // them.
  if (!userHashes.includes(userHash)) diagnostics.refreshIdentityMissingCount += 1;
}
