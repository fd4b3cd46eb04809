import { createSessionId } from "../authority/secrets.ts";
import { getSampleContents } from "../sampleContent.ts";
import type { User } from "../users.ts";
import type { WorkspaceProfile } from "../workspaces.ts";
import { Calls } from "./calls.ts";
import { type ChatMessage, createPerson, type Frame } from "./frames.ts";

/** A chat room as one member sees it. */
export interface ChatRoom {
  readonly chat_room_hash: string;
  readonly type: "group" | "dm" | "self";
  readonly name: string;
  readonly avatar_url?: string;
  readonly caller_muted_until: string | null;
  readonly caller_notification_mode: "all" | "mentions" | "none";
  readonly unread_count: number;
  readonly last_message_at: string | null;
  readonly last_message: { readonly chat_message_hash: string } | null;
}

/** An item of the notification center. */
export interface CenterItem {
  readonly notification_id: number;
  readonly created_at: string;
  readonly is_silent: boolean;
  readonly is_seen: boolean;
  readonly is_read: boolean;
  /** One that begins with "task_decision" marks a decision, which stays open until the item is read. */
  readonly template: string;
  readonly desktop_notification?: {
    readonly title: string;
    readonly body: string;
    readonly redirect_url: string;
    readonly avatar_url?: string;
  };
}

export interface NotificationSetting {
  /** 1: every message. 2: mentions and keywords. 3: nothing outside the web page. */
  readonly mode: 1 | 2 | 3;
  readonly keywords: readonly string[];
}

/** The saved state of a member, as plain JSON. */
export interface MemberRecord {
  readonly workspaceUserId: number;
  rooms: readonly ChatRoom[];
  messages: readonly ChatMessage[];
  items: readonly CenterItem[];
  setting: NotificationSetting;
}

const MAX_MESSAGES = 200;

const EMPTY_ROOM = {
  type: "group",
  caller_muted_until: null,
  caller_notification_mode: "all",
  unread_count: 0,
  last_message_at: null,
  last_message: null,
} as const;

const isDecision = ({ template }: CenterItem) => template.startsWith("task_decision");

/** Starts a member with what is unread in the workspace's sample content. */
export function createMemberRecord(
  workspaceUserId: number,
  workspace: WorkspaceProfile,
  { name }: User,
): MemberRecord {
  const { rooms, inbox } = getSampleContents(workspace, name);
  return {
    workspaceUserId,
    rooms: rooms.map((room) => ({
      ...EMPTY_ROOM,
      chat_room_hash: room.id,
      name: room.name,
      unread_count: room.unread,
    })),
    messages: [],
    items: inbox
      .filter(({ unread }) => unread)
      .map(({ id, subject }, index) => ({
        notification_id: index + 1,
        created_at: new Date(0).toISOString(),
        is_silent: true,
        is_seen: false,
        is_read: false,
        template: "sample",
        desktop_notification: { title: subject, body: "", redirect_url: `/inbox/${id}` },
      })),
    setting: { mode: 1, keywords: [] },
  };
}

/** One user in one workspace: the chat rooms, notifications and calls as this member has them. */
export class Member {
  workspace: WorkspaceProfile;
  readonly user: User;
  readonly calls: Calls;
  readonly #record: MemberRecord;
  readonly #listeners = new Set<(frame: Frame) => void>();

  constructor(record: MemberRecord, workspace: WorkspaceProfile, user: User) {
    this.workspace = workspace;
    this.user = user;
    this.calls = new Calls(workspace.workspaceId, user.userId, (frame) => this.send(frame));
    this.#record = record;
  }

  /** Calls the listener with each frame for the member. Returns a function that removes the listener. */
  subscribe(listener: (frame: Frame) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Sends a frame, which may be one that no service would send, on all connections of the member. */
  send(frame: Frame): void {
    for (const listener of this.#listeners) listener(frame);
  }

  get rooms(): readonly ChatRoom[] {
    return this.#record.rooms;
  }

  get messages(): readonly ChatMessage[] {
    return this.#record.messages;
  }

  get items(): readonly CenterItem[] {
    return this.#record.items;
  }

  get openDecisions(): readonly CenterItem[] {
    return this.items.filter((item) => isDecision(item) && !item.is_read);
  }

  get setting(): NotificationSetting {
    return this.#record.setting;
  }

  /** Sends no frame: clients read the setting again after a while. */
  set setting(setting: NotificationSetting) {
    this.#record.setting = setting;
  }

  get counts() {
    const unseen = this.items.filter((item) => !item.is_seen);
    return {
      workspace_user_id: this.#record.workspaceUserId,
      unseen_count: unseen.length,
      unseen_decision_count: unseen.filter(isDecision).length,
      unread_message_count: this.rooms.reduce((sum, room) => sum + room.unread_count, 0),
    };
  }

  /** Adds a chat room, or changes the one with that hash. */
  putRoom(changes: Pick<ChatRoom, "chat_room_hash"> & Partial<ChatRoom>): void {
    const { chat_room_hash } = changes;
    const isNew = !this.rooms.some((room) => room.chat_room_hash === chat_room_hash);
    if (isNew) this.#record.rooms = [...this.rooms, { ...EMPTY_ROOM, name: chat_room_hash, chat_room_hash }];
    this.#changeRoom(chat_room_hash, () => changes);
    this.send({ type: isNew ? "messenger:room:new" : "messenger:room:updated", data: { chat_room_hash } });
  }

  /** Delivers a chat message, to the first room unless `details` names another. */
  receiveMessage(body: string, details: Partial<ChatMessage> = {}): ChatMessage {
    const message: ChatMessage = {
      chat_message_hash: createSessionId(),
      chat_room_hash: this.rooms[0]!.chat_room_hash,
      kind: "user",
      author: createPerson("Ines Okafor"),
      body,
      created_at: new Date().toISOString(),
      ...details,
    };
    const { chat_room_hash, chat_message_hash, created_at, author, parent_message_hash } = message;
    this.#changeRoom(chat_room_hash, ({ unread_count }) => ({
      unread_count: author.user_hash === this.user.userHash ? 0 : unread_count + 1,
      last_message_at: created_at,
      last_message: { chat_message_hash },
    }));
    this.#record.messages = [...this.messages, message].slice(-MAX_MESSAGES);
    const type = parent_message_hash ? "messenger:thread:reply:new" : "messenger:message:new";
    this.send({ type, data: { chat_room_hash, message } });
    return message;
  }

  /** Marks a chat room as read, as if on another device. */
  readRoom(chat_room_hash: string): void {
    this.#changeRoom(chat_room_hash, () => ({ unread_count: 0 }));
    this.send({ type: "messenger:room:read", data: { user_hash: this.user.userHash, chat_room_hash } });
  }

  /** Adds an item to the notification center, by default one that alerts on the desktop. */
  notify(title: string, details: Partial<CenterItem> = {}): CenterItem {
    const notification_id = Math.max(0, ...this.items.map((one) => one.notification_id)) + 1;
    const item: CenterItem = {
      notification_id,
      created_at: new Date().toISOString(),
      is_silent: false,
      is_seen: false,
      is_read: false,
      template: "announcement",
      desktop_notification: {
        title,
        body: "This is a sample announcement.",
        redirect_url: `/inbox/${notification_id}`,
      },
      ...details,
    };
    this.#record.items = [...this.items, item];
    const recipient = { dst_user_id: this.user.userId, workspace_id: this.workspace.workspaceId };
    this.send({ type: "notification", data: { ...item, ...recipient } });
    return item;
  }

  /** Marks one item of the notification center as seen and read, or all, as if on another device. */
  readItem(notificationId?: number): void {
    this.#record.items = this.items.map((item) =>
      item.notification_id === (notificationId ?? item.notification_id)
        ? { ...item, is_seen: true, is_read: true }
        : item,
    );
    this.send({ type: "notification:unseen-count", data: this.counts });
  }

  #changeRoom(hash: string, change: (room: ChatRoom) => Partial<ChatRoom>): void {
    if (!this.rooms.some((room) => room.chat_room_hash === hash))
      throw new Error(`There is no room "${hash}"`);
    this.#record.rooms = this.rooms.map((room) =>
      room.chat_room_hash === hash ? { ...room, ...change(room) } : room,
    );
  }
}
