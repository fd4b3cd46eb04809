/*
 * Answers a page's request to recover from a failed boot by clearing caches and reloading it.
 * `recoverWorkspaceBoot` admits the request, waits for the clearing under a time limit and reloads
 * the page in a later turn of the event loop. Two weak collections, keyed by page, keep a second
 * request out while one runs or shortly after.
 */
import type { Session, WebContents } from "electron";
import { isRecent, withPromiseTimeout } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog, sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { isActiveTrustedWorkspaceOpener } from "../../serverView/routing/trustedOpener.ts";
import { captureWorkspaceDocumentLifetime } from "../../workspaceContents/documentLifetimes.ts";
import { leaveDocument } from "../../workspaceContents/pageConsent.ts";
import { consumeWorkspaceUserGesture } from "../../workspaceContents/userGestures.ts";
import { getServerUrlByWebContentsId } from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("serverView/workspaceIpc");

const DESTRUCTIVE_WORKSPACE_RELOAD_COOLDOWN_MS = 30_000;
const BOOT_RECOVERY_STORAGE_TIMEOUT_MS = 15_000;

const destructiveReloadAtByWebContents = new WeakMap<WebContents, number>();
const destructiveReloadsInFlight = new WeakSet<WebContents>();

/** Clears what can hold a broken copy of the web app. Cookies and the app's data stay, and so does the sign-in. */
async function clearBootRecoveryStorage(session: Session): Promise<void> {
  const steps = [
    // Service workers go first, so that none can refill the caches.
    () => session.clearStorageData({ storages: ["serviceworkers"] }),
    () => session.clearCache(),
    () => session.clearStorageData({ storages: ["filesystem", "shadercache", "cachestorage"] }),
  ];
  // Collected, so that a failed step does not keep the later ones from running.
  const errors: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      errors.push(error);
    }
  }
  if (errors.length > 0) throw new AggregateError(errors, "Failed to clear boot recovery storage");
}

function clearBootRecoveryStorageWithinDeadline(session: Session): Promise<void> {
  // The limit ends only the wait. Steps that are still running are not cancelled.
  return withPromiseTimeout(
    clearBootRecoveryStorage(session),
    BOOT_RECOVERY_STORAGE_TIMEOUT_MS,
    "Workspace boot-recovery cache clear timed out",
  );
}

function isCoolingDown(page: WebContents): boolean {
  // A page without an entry counts as admitted infinitely long ago. Time runs from admission, so a
  // clearing that takes 10 of the 30 seconds leaves 20 to wait.
  const admittedAt = destructiveReloadAtByWebContents.get(page) ?? Number.NEGATIVE_INFINITY;
  return (
    destructiveReloadsInFlight.has(page) || isRecent(admittedAt, DESTRUCTIVE_WORKSPACE_RELOAD_COOLDOWN_MS)
  );
}

/** Clears the caches of a workspace that failed to boot, and reloads it. On false, the page reloads itself. */
export async function recoverWorkspaceBoot(page: WebContents, serverUrl: string): Promise<boolean> {
  const isTrusted = () =>
    getServerUrlByWebContentsId(page.id) === serverUrl && isActiveTrustedWorkspaceOpener(page);
  if (page.isDestroyed() || !isTrusted() || !consumeWorkspaceUserGesture(page) || isCoolingDown(page))
    return false;

  // Both marks are set before the first `await`, so a second call cannot slip in between check and
  // mark.
  destructiveReloadAtByWebContents.set(page, Date.now());
  destructiveReloadsInFlight.add(page);
  const hasSameDocument = captureWorkspaceDocumentLifetime(page);
  try {
    await clearBootRecoveryStorageWithinDeadline(page.session);
  } catch (error) {
    // A failed or late clearing does not stop the recovery, and the reload below still bypasses
    // the HTTP cache.
    const fields = { serverUrl: sanitizeUrlForLog(serverUrl), error: sanitizeErrorForLog(error) };
    logger.warn("[serverView] Failed to clear workspace cache", fields);
  } finally {
    destructiveReloadsInFlight.delete(page);
  }
  if (!hasSameDocument() || !isTrusted()) return false;

  // Deferred so that the answer reaches the page first.
  setImmediate(() => {
    if (!hasSameDocument()) return;
    // The page was told true and will not reload itself, so a page that has lost its trust since
    // then still gets an ordinary reload.
    leaveDocument(page, "reload", () => (isTrusted() ? page.reloadIgnoringCache() : page.reload()));
  });
  return true;
}
