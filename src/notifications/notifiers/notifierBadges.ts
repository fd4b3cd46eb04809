import { isRecord } from "../../lang/values.shared.ts";
import { BadgeGroup, type BadgeMember } from "./badgeGroup.ts";
import type { NotifierLog } from "./notifierRequests.ts";
import type { NotifierTarget } from "./notifierTarget.ts";

const REALTIME_DEBOUNCE_MS = 300;
const READ_DEBOUNCE_MS = 2000;
const RECONNECT_DEBOUNCE_MS = 1500;

const DELAY_BY_FRAME_TYPE: ReadonlyMap<string, number> = new Map([
  ["notification", REALTIME_DEBOUNCE_MS],
  ["notification:unseen-count", REALTIME_DEBOUNCE_MS],
  ["workspace:badge:changed", REALTIME_DEBOUNCE_MS],
  ["messenger:message:new", REALTIME_DEBOUNCE_MS],
  ["messenger:room:read", READ_DEBOUNCE_MS],
]);

export function isTaskDecision(template: unknown): boolean {
  return typeof template === "string" && template.startsWith("task_decision");
}

/** Keeps the unread badges of the workspaces without a page equal to the service's counts. */
export class NotifierBadges {
  readonly #onBadge: (serverId: string, badge: number) => void;
  readonly #log: NotifierLog;
  readonly #groups = new Map<string, BadgeGroup>();
  readonly #groupOf = new Map<string, string>();

  constructor(onBadge: (serverId: string, badge: number) => void, log: NotifierLog) {
    this.#onBadge = onBadge;
    this.#log = log;
  }

  /** Workspaces of one account under one root domain share their counts. */
  static groupKey({ accountUserHash, apiOrigin }: NotifierTarget): string {
    const rootDomain = new URL(apiOrigin).hostname.replace(/^[^.]*\.(?=.)/, "");
    return `${accountUserHash}\n${rootDomain}`;
  }

  /** Does not read the counts. Call `reconnected` once the workspace's socket is authenticated. */
  add(member: BadgeMember): void {
    const { serverId } = member.target;
    this.remove(serverId);
    const key = NotifierBadges.groupKey(member.target);
    const group = this.#groups.get(key) ?? new BadgeGroup(this.#onBadge, this.#log);
    this.#groups.set(key, group);
    this.#groupOf.set(serverId, key);
    group.add(member);
  }

  remove(serverId: string): void {
    const key = this.#groupOf.get(serverId);
    const group = this.#findGroup(serverId);
    this.#groupOf.delete(serverId);
    group?.remove(serverId);
    if (key !== undefined && group?.size === 0) this.#groups.delete(key);
  }

  handleFrame(serverId: string, type: string, data: unknown): void {
    const delay = DELAY_BY_FRAME_TYPE.get(type);
    const group = this.#findGroup(serverId);
    if (!group || delay === undefined) return;
    if (type === "notification" && isRecord(data) && isTaskDecision(data.template)) {
      group.markDecisionsStale(serverId);
    }
    group.schedule(delay);
  }

  /** Called when the workspace may have missed frames, or when its notifier takes over from its page. */
  reconnected(serverId: string): void {
    this.#refresh(serverId, RECONNECT_DEBOUNCE_MS);
  }

  decisionsChanged(serverId: string): void {
    this.#refresh(serverId, REALTIME_DEBOUNCE_MS);
  }

  dispose(): void {
    for (const group of this.#groups.values()) group.dispose();
    this.#groups.clear();
    this.#groupOf.clear();
  }

  #refresh(serverId: string, delayMs: number): void {
    const group = this.#findGroup(serverId);
    group?.markDecisionsStale(serverId);
    group?.schedule(delayMs);
  }

  #findGroup(serverId: string): BadgeGroup | undefined {
    return this.#groups.get(this.#groupOf.get(serverId) ?? "");
  }
}
