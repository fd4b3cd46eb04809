import * as z from "zod/mini";
import { BackgroundTimer } from "../../../lang/backgroundTimer.ts";
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { isRecent, MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { lenient, lenientList } from "../lenientFields.ts";
import { type NotifierLog, requestNotifierData } from "../notifierRequests.ts";
import type { NotifierTarget, TokenSource } from "../notifierTarget.ts";
import { parseRoomPreferences, type RoomPreferences } from "./chatMessage.ts";

const ROOMS_PAGE_LIMIT = 200;
const ROOMS_MAX_PAGES = 5;
const ROOMS_REFRESH_DEBOUNCE_MS = 2000;
const ROOMS_STALE_MS = 10 * MS_PER_MINUTE;
/** A room that is missing from a list younger than this does not cause another request. */
const MISSING_ROOM_RETRY_MS = 2000;
const SETTING_STALE_MS = MS_PER_MINUTE;

const roomPageSchema = z.object({ rooms: z.optional(z.array(z.unknown())) });
const settingSchema = z.object({
  result: lenient(
    z.object({ mode: lenient(z.number()), keywords: lenientList(z.object({ keyword: z.string() })) }),
  ),
});

export interface ChatPreferencesOptions {
  readonly target: NotifierTarget;
  readonly getToken: TokenSource;
  readonly log: NotifierLog;
  /** False while a page serves the workspace, and the preferences are not needed. */
  readonly isOwner: () => boolean;
  readonly stopped: AbortSignal;
}

/**
 * The user's notification settings for a workspace's chats, cached from the service. A failed read keeps the
 * old values.
 */
export class ChatPreferences {
  readonly #options: ChatPreferencesOptions;
  readonly #stopped: AbortSignal;
  readonly #roomsRefreshTimer: BackgroundTimer;
  #rooms: ReadonlyMap<string, RoomPreferences> = new Map();
  #roomsLoadedAt = 0;
  #roomsStale = true;
  #roomsInFlight: Promise<void> | undefined;
  #settingMode: number | undefined;
  #settingKeywords: readonly string[] = [];
  #settingLoadedAt = 0;
  #settingInFlight: Promise<void> | undefined;

  constructor(options: ChatPreferencesOptions) {
    this.#options = options;
    this.#stopped = options.stopped;
    this.#roomsRefreshTimer = new BackgroundTimer(options.stopped);
  }

  get rooms(): ReadonlyMap<string, RoomPreferences> {
    return this.#rooms;
  }

  /** The user's `NOTIFICATION_MODE`. Undefined until it has been read. */
  get settingMode(): number | undefined {
    return this.#settingMode;
  }

  get settingKeywords(): readonly string[] {
    return this.#settingKeywords;
  }

  /** Called when a connection was lost, and changes may have been missed. */
  markStale(): void {
    this.#roomsStale = true;
    this.#settingLoadedAt = 0;
  }

  /** Called when a room has changed. Until the rooms are needed for the first time, they are not loaded. */
  scheduleRoomsRefresh(): void {
    this.#roomsStale = true;
    const { isOwner } = this.#options;
    if (this.#roomsLoadedAt === 0 || this.#roomsRefreshTimer.isArmed || !isOwner()) return;
    this.#roomsRefreshTimer.arm(ROOMS_REFRESH_DEBOUNCE_MS, () => {
      if (isOwner()) void this.refreshRooms();
    });
  }

  async ensureFreshRooms(neededRoomHash: string): Promise<void> {
    // The running read may have begun before the latest change, and is then followed by another.
    await this.#roomsInFlight;
    const maxAge = this.#rooms.has(neededRoomHash) ? ROOMS_STALE_MS : MISSING_ROOM_RETRY_MS;
    const isFresh = !this.#roomsStale && isRecent(this.#roomsLoadedAt, maxAge);
    if (!isFresh || this.#roomsInFlight) await this.refreshRooms();
  }

  async ensureFreshSetting(): Promise<void> {
    if (!isRecent(this.#settingLoadedAt, SETTING_STALE_MS)) await this.#refreshSetting();
  }

  refreshRooms(): Promise<void> {
    this.#roomsRefreshTimer.cancel();
    this.#roomsInFlight ??= this.#readRooms().finally(() => {
      this.#roomsInFlight = undefined;
    });
    return this.#roomsInFlight;
  }

  async #readRooms(): Promise<void> {
    // Before the requests, so that a change that is reported meanwhile marks the rooms stale again.
    this.#roomsStale = false;
    try {
      const rooms = new Map<string, RoomPreferences>();
      for (let page = 0; page < ROOMS_MAX_PAGES; page += 1) {
        const path = `/messenger/rooms?limit=${ROOMS_PAGE_LIMIT}&offset=${page * ROOMS_PAGE_LIMIT}`;
        const data = await this.#request(path);
        if (this.#stopped.aborted) return;
        const records = roomPageSchema.safeParse(data).data?.rooms ?? [];
        for (const record of records) {
          const room = parseRoomPreferences(record);
          if (room) rooms.set(room.roomHash, room);
        }
        if (records.length < ROOMS_PAGE_LIMIT) break;
      }
      this.#rooms = rooms;
      this.#roomsLoadedAt = Date.now();
    } catch (error) {
      this.#roomsStale = true;
      this.#warn("Workspace notifier could not refresh rooms", error);
    }
  }

  #refreshSetting(): Promise<void> {
    this.#settingInFlight ??= this.#readSetting().finally(() => {
      this.#settingInFlight = undefined;
    });
    return this.#settingInFlight;
  }

  async #readSetting(): Promise<void> {
    try {
      const path = "/user/settings/notifications?expand=keywords";
      const data = await this.#request(path);
      if (this.#stopped.aborted) return;
      const setting = settingSchema.safeParse(data).data?.result;
      this.#settingMode = setting?.mode;
      this.#settingKeywords = setting?.keywords.map(({ keyword }) => keyword) ?? [];
      this.#settingLoadedAt = Date.now();
    } catch (error) {
      this.#warn("Workspace notifier could not read notification settings", error);
    }
  }

  #request(path: string): Promise<unknown> {
    return requestNotifierData(this.#options.target, this.#options.getToken, path);
  }

  #warn(message: string, error: unknown): void {
    if (!this.#stopped.aborted) this.#options.log.warn(message, { error: getErrorMessage(error) });
  }
}
