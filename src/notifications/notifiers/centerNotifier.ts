/*
 * Turns the items of a notification center into desktop notifications. Live frames come in through
 * `handleFrame`, and `takeMissed` asks the service for what arrived while there was no connection.
 * Both claim ids in the same `#handled` set, so an item that went one way is not reported again by
 * the other while its id is remembered. `setUserId` must come first, because until then no frame
 * matches the user.
 */
import * as z from "zod/mini";
import { lenient, lenientFlag, lenientList } from "./lenientFields.ts";
import { isTaskDecision } from "./notifierBadges.ts";
import type { NotifierDelivery } from "./notifierDelivery.ts";
import { requestNotifierData } from "./notifierRequests.ts";
import { type NotifierTarget, resolveNotifierIconUrl, type TokenSource } from "./notifierTarget.ts";
import { RecentIds } from "./recentIds.ts";

const MAX_REMEMBERED_IDS = 1000;
/**
 * A catch-up reads one page, so it reports at most this many items.
 */
const CATCH_UP_LIMIT = 50;

/**
 * Only the two ids are required. A frame without them is dropped whole, while a malformed optional
 * field does not cost the rest of the frame.
 */
const centerFrameSchema = z.object({
  notification_id: z.number(),
  dst_user_id: z.number(),
  workspace_id: lenient(z.number()),
  is_silent: lenientFlag(),
  is_seen: lenientFlag(),
  is_read: lenientFlag(),
  template: lenient(z.string()),
  /** The text to show. Absent for an item that is only listed in the notification center. */
  desktop_notification: lenient(
    z.object({
      title: z.string(),
      body: z.string(),
      redirect_url: z.string(),
      avatar_url: lenient(z.string()),
    }),
  ),
});
type CenterFrame = z.output<typeof centerFrameSchema>;

/**
 * `created_at` is required here, because an item without a date cannot be compared with the start
 * of the gap.
 */
const missedItemsSchema = z.object({
  result: lenientList(
    z.object({
      notification_id: z.number(),
      is_seen: lenientFlag(),
      is_read: lenientFlag(),
      created_at: z.string(),
    }),
  ),
});

/** Shows the items of a workspace's notification center, each once. */
export class NotificationCenterNotifier {
  readonly #target: NotifierTarget;
  readonly #getToken: TokenSource;
  readonly #delivery: NotifierDelivery;
  readonly #onDecisionActivity: () => void;
  readonly #handled = new RecentIds<number>(MAX_REMEMBERED_IDS);
  #userId: number | undefined;

  constructor(
    target: NotifierTarget,
    getToken: TokenSource,
    delivery: NotifierDelivery,
    onDecisionActivity: () => void,
  ) {
    this.#target = target;
    this.#getToken = getToken;
    this.#delivery = delivery;
    this.#onDecisionActivity = onDecisionActivity;
  }

  setUserId(userId: number): void {
    this.#userId = userId;
  }

  /** Handles a "notification" frame. */
  handleFrame(data: unknown): void {
    const frame = centerFrameSchema.safeParse(data).data;
    if (!frame) return;
    // Comes before the checks on user and workspace, so a decision is reported even if its frame
    // is silent, seen or meant for someone else.
    if (isTaskDecision(frame.template)) this.#onDecisionActivity();
    // An item counts as handled even if it is not shown, because the page has shown it then.
    if (!this.#isLiveNotificationCenterItem(frame) || !this.#handled.claim(frame.notification_id)) return;
    const { desktop_notification: item, workspace_id, notification_id } = frame;
    // The id is claimed by now, so `takeMissed` will not report an item without text either.
    if (!item) return;
    this.#delivery.present({
      tag: `notification:${workspace_id}:${notification_id}:desktop`,
      title: item.title,
      body: item.body,
      redirectUrl: item.redirect_url,
      icon: resolveNotifierIconUrl(this.#target, item.avatar_url),
    });
  }

  /** Returns the ids of the unseen items created since `since` that were not shown. They count as handled. */
  async takeMissed(since: number): Promise<readonly number[]> {
    const path = `/user/notification?pagination=true&limit=${CATCH_UP_LIMIT}&page=1&type=unseen&delivery=alerted`;
    const data = await requestNotifierData(this.#target, this.#getToken, path);
    const items = missedItemsSchema.safeParse(data).data?.result ?? [];
    // Claiming comes last because it has a side effect: an item that is read or too old must not
    // be marked as handled. An unreadable date parses to NaN, which fails the comparison and drops
    // the item.
    return items
      .filter((item) => !item.is_seen && !item.is_read && Date.parse(item.created_at) >= since)
      .map((item) => item.notification_id)
      .filter((id) => this.#handled.claim(id));
  }

  #isLiveNotificationCenterItem({
    dst_user_id,
    workspace_id,
    is_silent,
    is_seen,
    is_read,
  }: CenterFrame): boolean {
    // While `#userId` is undefined no numeric id equals it, so early frames are refused without
    // being claimed.
    const isForUser = dst_user_id === this.#userId && workspace_id === this.#target.workspaceId;
    return isForUser && !is_silent && !is_seen && !is_read;
  }
}
