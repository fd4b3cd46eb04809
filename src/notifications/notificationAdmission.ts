/*
 * Decides whether a notification request is dropped, refused with an error event, or admitted. An
 * admitted request gets its id and its registry state at once, while the native notification is
 * created or changed later in a mutation for that id. Because of this gap, the later step checks
 * that the state it was given is still the current one. The rate limit and the record of recent
 * texts live in the closure and last until they are cleared.
 */
import { randomUUID } from "node:crypto";
import { Notification } from "electron";
import { setWithLimit } from "../lang/setWithLimit.shared.ts";
import { isRecent, MS_PER_SECOND } from "../lang/time.shared.ts";
import { createLogger, limitRepeats } from "../logging/logger.shared.ts";
import type { DirectNotificationEvent, EmitDirectNotificationEvent } from "./directEvents.ts";
import { type NotificationOptions, parseNotificationOptions } from "./notificationOptions.ts";
import type { NotificationRegistry, NotificationState } from "./notificationRegistry.ts";
import {
  getSourceServerReference,
  getSourceServerUrl,
  isPageSource,
  type NotificationSource,
} from "./notificationSource.ts";
import {
  getIconKey,
  type NotificationPresenter,
  type NotificationRequest,
} from "./presentation/notificationPresenter.ts";
import type { ShownNotifications } from "./presentation/shownNotifications.ts";
import type { ToastIconStore } from "./presentation/toastIcons.ts";

const logger = createLogger("notifications");

const MAX_ACTIVE_NOTIFICATIONS = 100;
const NOTIFICATION_BURST = 30;
const NOTIFICATION_REFILL_MS = MS_PER_SECOND;
const MAX_NOTIFICATION_RATE_SOURCES = 256;
const DUPLICATE_WINDOW_MS = 2000;

interface Bucket {
  readonly tokens: number;
  /**
   * The time up to which tokens have been credited, which can be earlier than the last request.
   */
  readonly refilledAt: number;
}

/** Allows each source a burst of notifications, and then one a second. */
function createRateLimit() {
  const notificationBuckets = new Map<string | number, Bucket>();

  function refill({ tokens, refilledAt }: Bucket): Bucket {
    const now = Date.now();
    // Negative if the clock was set back.
    const gained = Math.floor((now - refilledAt) / NOTIFICATION_REFILL_MS);
    // Starting again from the present keeps the tokens; with the old time, nothing would be gained
    // until the clock had caught up.
    if (gained < 0) return { tokens, refilledAt: now };
    // Partial seconds carry over. With 5 tokens and 2500 ms elapsed, 2 are gained: the bucket
    // holds 7 and its time moves by 2000 ms, so the other 500 ms count towards the next token. A
    // full bucket starts from now instead, so idle time cannot build up beyond 30.
    return tokens + gained >= NOTIFICATION_BURST
      ? { tokens: NOTIFICATION_BURST, refilledAt: now }
      : { tokens: tokens + gained, refilledAt: refilledAt + gained * NOTIFICATION_REFILL_MS };
  }

  return {
    consumeNotificationAllowance(source: NotificationSource): boolean {
      // Page ids are numbers and server references are strings, so the two kinds of source cannot
      // share a bucket.
      const key = isPageSource(source)
        ? source.sourceWebContentsId
        : source.notifierWorkspace.serverReference;
      const { tokens, refilledAt } = refill(
        notificationBuckets.get(key) ?? { tokens: NOTIFICATION_BURST, refilledAt: Date.now() },
      );
      const isAllowed = tokens >= 1;
      // A new source starts at 30 and is left with 29. A refused request spends nothing, but its
      // refilled bucket is stored all the same.
      const bucket = { tokens: isAllowed ? tokens - 1 : tokens, refilledAt };
      setWithLimit(notificationBuckets, key, bucket, MAX_NOTIFICATION_RATE_SOURCES);
      return isAllowed;
    },
    clear: () => notificationBuckets.clear(),
  };
}

interface Dependencies {
  readonly registry: NotificationRegistry;
  readonly shown: ShownNotifications;
  readonly presenter: NotificationPresenter;
  readonly toastIcons: ToastIconStore;
  readonly emitDirectNotificationEvent: EmitDirectNotificationEvent;
}

/** Decides which requests become notifications. */
export function createNotificationAdmission(dependencies: Dependencies) {
  const { registry, shown, presenter, toastIcons, emitDirectNotificationEvent } = dependencies;
  const rateLimit = createRateLimit();
  /** When each text was last admitted. */
  const recentNotificationKeyAt = new Map<string, number>();
  const warn = limitRepeats(logger.warn);

  function reportNotificationFailure(
    id: string,
    source: NotificationSource,
    reason?: "unsupported" | "rate-limited",
  ): void {
    const event: DirectNotificationEvent = reason ? { type: "error", detail: { reason } } : { type: "error" };
    void emitDirectNotificationEvent(source, id, event);
  }

  /** The page learns the id first, so that it can match the event. */
  function refuse(source: NotificationSource, reason: "unsupported" | "rate-limited"): string {
    const id = randomUUID();
    setImmediate(() => reportNotificationFailure(id, source, reason));
    return id;
  }

  // Forgets old entries, then records the key if it is new. A duplicate does not extend the
  // window: of equal requests at 0, 1500 and 2500 ms, the second is a duplicate and the third is
  // not.
  function isRecentDuplicate(key: string): boolean {
    for (const [known, admittedAt] of recentNotificationKeyAt) {
      if (!isRecent(admittedAt, DUPLICATE_WINDOW_MS)) recentNotificationKeyAt.delete(known);
    }
    if (recentNotificationKeyAt.has(key)) return true;
    recentNotificationKeyAt.set(key, Date.now());
    return false;
  }

  /** Returns false if there is nothing to evict, because all notifications are still being created. */
  function makeRoom(): boolean {
    // Makes space for one more: at 100 entries, one is evicted and 99 remain. The loop ends only
    // because discarding shrinks the registry.
    while (registry.notificationStates.size >= MAX_ACTIVE_NOTIFICATIONS) {
      // Entries without a native notification are passed over, as they are still being created.
      // One without a creation time counts as the oldest.
      const created = [...registry.notificationStates].flatMap(([id, { notification, createdAt = 0 }]) =>
        notification ? { id, createdAt } : [],
      );
      const [oldest] = created.sort((a, b) => a.createdAt - b.createdAt);
      if (!oldest) return false;
      shown.closeNativeNotification(oldest.id, "Failed to close evicted notification");
      registry.discardNotificationState(oldest.id);
      logger.info("Evicted oldest notification at the active-notification cap");
    }
    return true;
  }

  // The state is read when the mutation runs, not at admission, so a notification created in
  // between is updated and not created twice. A changed icon needs a replacement; otherwise the
  // existing notification is updated in place.
  async function showOrUpdate(
    request: NotificationRequest,
    { notification, iconKey }: NotificationState,
  ): Promise<void> {
    if (!notification) await presenter.createNotification(request, true);
    else if (iconKey === getIconKey(request.options)) presenter.updateNotification(request);
    else await presenter.replaceNotification(request);
  }

  /** Runs after the request's id has been returned. */
  function schedule(request: NotificationRequest, state: NotificationState): void {
    const { id, source } = request;
    setImmediate(() => {
      registry
        .runNotificationMutation(id, async () => {
          // Since admission, a shutdown may have begun, or the entry may have been evicted or
          // given a new state. Showing it then would leave a notification that the registry does
          // not track.
          if (registry.isNotificationUnavailable() || registry.notificationStates.get(id) !== state) return;
          await showOrUpdate(request, state);
        })
        .catch((error) => {
          const current = registry.notificationStates.get(id);
          // If another state has taken over the id, the failure is no longer its concern. An id
          // without any state still gets its failure reported.
          const isSuperseded = current && current !== state;
          if (isSuperseded) return;
          // A failed update keeps the state, because its notification may still be on screen; a
          // failed creation has nothing to keep.
          if (!state.notification) registry.discardNotificationState(id);
          logger.error("Failed to create or update notification", error);
          reportNotificationFailure(id, source);
        });
    });
  }

  /** Decides whether a notification that would not replace another may be added. */
  function mayAdd(scope: string, { title, body = "" }: NotificationOptions, taggedId: string): boolean {
    // Duplicates are checked first, so that a repeated request cannot evict another notification.
    // The JSON array keeps the parts apart, and a missing body equals an empty one.
    if (isRecentDuplicate(JSON.stringify([scope, taggedId, title, body]))) return false;
    if (makeRoom()) return true;
    warn("Dropped notification because only pending creations occupied the active-notification cap");
    return false;
  }

  return {
    /** Returns the notification's id before anything is shown, or undefined if the request is dropped. */
    admitNotification(payload: unknown, source: NotificationSource): string | undefined {
      if (registry.isNotificationUnavailable()) return undefined;
      // Parsing comes before the rate limit, so a malformed payload costs no token. It also gets
      // no id, unlike the two refusals below, which return one and send an error event.
      const options = parseNotificationOptions(payload);
      if (!options) {
        warn("Dropped malformed notification payload");
        return undefined;
      }
      if (!Notification.isSupported()) return refuse(source, "unsupported");
      if (!rateLimit.consumeNotificationAllowance(source)) {
        warn("Dropped rate-limited workspace notification");
        return refuse(source, "rate-limited");
      }
      const workspace = getSourceServerReference(source) ?? getSourceServerUrl(source) ?? "";
      // The prefix keeps equal tags of different workspaces apart: tag "chat" in workspace "w"
      // becomes "w:chat". An untagged request gets a random id and so never replaces another.
      const taggedId = options.tag ? [workspace, options.tag].filter(Boolean).join(":") : "";
      const id = taggedId || randomUUID();
      // A known id skips the duplicate check and the cap, because it adds no entry; it has still
      // used up a token.
      if (!registry.notificationStates.has(id) && !mayAdd(workspace, options, taggedId)) return undefined;
      // The state is registered before this call returns, so a second request with the same tag
      // already finds the id.
      const state = registry.rememberNotificationSource(id, source);
      schedule({ id, options, source, iconLifetime: toastIcons.captureToastIconLifetime() }, state);
      return id;
    },
    forgetRecentRequests(): void {
      rateLimit.clear();
      recentNotificationKeyAt.clear();
    },
  };
}
