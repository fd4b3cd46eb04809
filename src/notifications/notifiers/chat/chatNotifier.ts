import * as z from "zod/mini";
import { isRecord } from "../../../lang/values.shared.ts";
import { lenient } from "../lenientFields.ts";
import type { NotifierDelivery } from "../notifierDelivery.ts";
import type { NotifierLog } from "../notifierRequests.ts";
import { type NotifierTarget, resolveNotifierIconUrl, type TokenSource } from "../notifierTarget.ts";
import { RecentIds } from "../recentIds.ts";
import { buildMessengerNotificationCopy, buildWorkspaceChatPath } from "./chatCopy.ts";
import { decideMessengerNotification, NOTIFICATION_MODE } from "./chatDecision.ts";
import { type ChatMessage, chatMessageSchema, isRoomMuted, type RoomPreferences } from "./chatMessage.ts";
import { ChatPreferences } from "./chatPreferences.ts";

const MAX_HANDLED_MESSAGES = 2000;

const messageFrameSchema = z.object({ chat_room_hash: lenient(z.string()), message: chatMessageSchema });

/** A message whose notification has not been decided yet. */
interface UndecidedMessage {
  readonly roomHash: string;
  readonly message: ChatMessage;
}

/** Notifies of a workspace's chat messages by the user's own settings for the workspace and its rooms. */
export class ChatNotifier {
  readonly #target: NotifierTarget;
  readonly #delivery: NotifierDelivery;
  readonly #stopping = new AbortController();
  readonly #preferences: ChatPreferences;
  readonly #handled = new RecentIds<string>(MAX_HANDLED_MESSAGES);
  readonly #undecided = new Set<UndecidedMessage>();

  constructor(target: NotifierTarget, getToken: TokenSource, delivery: NotifierDelivery, log: NotifierLog) {
    this.#target = target;
    this.#delivery = delivery;
    const { isOwner } = delivery;
    this.#preferences = new ChatPreferences({
      target,
      getToken,
      log,
      isOwner,
      stopped: this.#stopping.signal,
    });
  }

  /** False if the user wants no notifications outside the web page. */
  get externalAlertsAllowed(): boolean {
    return this.#preferences.settingMode !== NOTIFICATION_MODE.Never;
  }

  stop(): void {
    this.#stopping.abort();
    this.#undecided.clear();
    this.#handled.clear();
  }

  onAuthenticated(): void {
    this.#preferences.markStale();
  }

  ensureFreshSetting(): Promise<void> {
    return this.#preferences.ensureFreshSetting();
  }

  /** Handles a frame whose type starts with "messenger:". */
  handleFrame(type: string, data: unknown): void {
    if (this.#stopping.signal.aborted || !isRecord(data)) return;
    switch (type) {
      case "messenger:message:new":
      case "messenger:thread:reply:new":
        this.#handleIncoming(data);
        break;
      case "messenger:room:read":
        if (data.user_hash === this.#target.accountUserHash && typeof data.chat_room_hash === "string") {
          this.#withdraw(data.chat_room_hash);
        }
        break;
      case "messenger:room:new":
      case "messenger:room:updated":
      case "messenger:room:archived":
      case "messenger:room:deleted":
      case "messenger:reconcile":
        this.#preferences.scheduleRoomsRefresh();
        break;
    }
  }

  /** Counts the rooms with unread messages since `since`, each once. Their last messages count as handled. */
  async countMissedConversations(since: number): Promise<number> {
    await this.#preferences.refreshRooms();
    return [...this.#preferences.rooms.values()].filter((room) => this.#claimMissed(room, since)).length;
  }

  #claimMissed(room: RoomPreferences, since: number): boolean {
    const lastMessageAt = Date.parse(room.lastMessageAt ?? "");
    const isMissed =
      room.unreadCount > 0 && lastMessageAt >= since && room.notificationMode === "all" && !isRoomMuted(room);
    return (
      isMissed && this.#handled.claim(room.lastMessageHash ?? `catch-up:${room.roomHash}:${lastMessageAt}`)
    );
  }

  #withdraw(roomHash: string): void {
    for (const undecided of this.#undecided) {
      if (undecided.roomHash === roomHash) this.#undecided.delete(undecided);
    }
    this.#delivery.retract(`messenger:${roomHash}:`);
  }

  #handleIncoming(data: unknown): void {
    const frame = messageFrameSchema.safeParse(data).data;
    const roomHash = frame?.chat_room_hash ?? frame?.message.chat_room_hash;
    if (!frame || !roomHash || !this.#handled.claim(frame.message.chat_message_hash)) return;
    void this.#decideAndDeliver({ roomHash, message: frame.message });
  }

  async #decideAndDeliver(undecided: UndecidedMessage): Promise<void> {
    const { roomHash } = undecided;
    this.#undecided.add(undecided);
    const isWanted = () => this.#undecided.has(undecided) && this.#delivery.isOwner();
    try {
      if (isWanted()) await this.#preferences.ensureFreshRooms(roomHash);
      if (isWanted()) await this.#preferences.ensureFreshSetting();
      if (isWanted() && this.#isAlertWanted(undecided)) this.#present(undecided);
    } finally {
      this.#undecided.delete(undecided);
    }
  }

  #isAlertWanted({ roomHash, message }: UndecidedMessage): boolean {
    const { rooms, settingMode, settingKeywords } = this.#preferences;
    return decideMessengerNotification({
      message,
      room: rooms.get(roomHash),
      mode: settingMode,
      keywords: settingKeywords,
      userHash: this.#target.accountUserHash,
    }).notify;
  }

  #present({ roomHash, message }: UndecidedMessage): void {
    const { accountUserHash, serverUrl } = this.#target;
    const { chat_message_hash: messageHash, parent_message_hash: parentHash } = message;
    const room = this.#preferences.rooms.get(roomHash);
    const authorAvatar = room?.type === "dm" ? message.author.avatar_url : undefined;
    const place = parentHash
      ? { messageHash: parentHash, threadHash: parentHash, replyHash: messageHash }
      : { messageHash };
    this.#delivery.present({
      tag: `messenger:${roomHash}:${messageHash}:${accountUserHash}`,
      ...buildMessengerNotificationCopy(message, room),
      redirectUrl: new URL(buildWorkspaceChatPath(roomHash, place), serverUrl).href,
      icon: resolveNotifierIconUrl(this.#target, authorAvatar || room?.avatarUrl),
    });
  }
}
