/*
 * Keeps the badge numbers of several workspaces up to date. Callers add members, mark their
 * decisions stale and call `schedule`, which arms a single timer for the next reconcile. A
 * reconcile reads the counts of all workspaces through the first owned member, publishes the
 * members whose decision count is current, then reads the stale decision lists one by one and
 * publishes those members too. Answers can arrive after a member has gone, so membership is
 * checked again before a badge is passed on.
 */
import * as z from "zod/mini";
import { BackgroundTimer } from "../../lang/backgroundTimer.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { MS_PER_MINUTE, sleep } from "../../lang/time.shared.ts";
import { lenient, lenientList } from "./lenientFields.ts";
import { type NotifierLog, requestNotifierData } from "./notifierRequests.ts";
import type { NotifierTarget, TokenSource } from "./notifierTarget.ts";

const RECONCILE_AGAIN_MS = 300;
const DECISIONS_SPACING_MS = 400;
const PERIODIC_RECONCILE_MS = 5 * MS_PER_MINUTE;

export interface BadgeMember {
  readonly target: NotifierTarget;
  readonly getToken: TokenSource;
  readonly isOwner: () => boolean;
}

interface TrackedMember extends BadgeMember {
  /** The number of task decisions that wait for the user. */
  pendingDecisions: number;
  /**
   * While this is true, a reconcile publishes no badge for the member until its decisions have
   * been requested.
   */
  decisionsStale: boolean;
}

const countRow = z.object({
  workspace_user_id: z.number(),
  unseen_count: lenient(z.number()),
  unseen_decision_count: lenient(z.number()),
  unread_message_count: lenient(z.number()),
});
type CountRow = z.output<typeof countRow>;

const countsSchema = z.object({ result: lenientList(countRow) });
/**
 * The entries are only counted, so their shape does not matter.
 */
const decisionsSchema = z.object({ result: z.array(z.unknown()) });

/**
 * With 5 unseen items of which 2 are decisions, 3 unread messages and 4 pending decisions, the
 * badge is (5 - 2) + 3 + 4 = 10.
 */
function computeBadge(row: CountRow, pendingDecisions: number): number {
  const [unseen, decisions, messages] = [
    row.unseen_count,
    row.unseen_decision_count,
    row.unread_message_count,
  ].map((count) => Math.max(count ?? 0, 0)) as [number, number, number];
  // Decisions are counted by their own list, which unlike `unseen_count` includes the seen ones.
  return Math.max(unseen - decisions, 0) + messages + pendingDecisions;
}

/** The badges of one account's workspaces, whose counts the service returns in one response. */
export class BadgeGroup {
  readonly #onBadge: (serverId: string, badge: number) => void;
  readonly #log: NotifierLog;
  readonly #members = new Map<string, TrackedMember>();
  readonly #disposing = new AbortController();
  readonly #timer = new BackgroundTimer(this.#disposing.signal);
  readonly #periodic = new BackgroundTimer(this.#disposing.signal);
  /**
   * On the `Date.now()` scale, and meaningful only while `#timer` is armed.
   */
  #timerDueAt = 0;
  #isReconciling = false;
  #isQueued = false;

  constructor(onBadge: (serverId: string, badge: number) => void, log: NotifierLog) {
    this.#onBadge = onBadge;
    this.#log = log;
  }

  get size(): number {
    return this.#members.size;
  }

  add(member: BadgeMember): void {
    // Adding a known server id replaces the tracked object, so answers still under way for the old
    // one are dropped by `#isMember`.
    this.#members.set(member.target.serverId, { ...member, pendingDecisions: 0, decisionsStale: true });
    if (!this.#periodic.isArmed) this.#armPeriodicReconcile();
  }

  remove(serverId: string): void {
    this.#members.delete(serverId);
    // An aborted controller cannot be reset, and both timers hold its signal, so an emptied group
    // is finished for good.
    if (this.#members.size === 0) this.dispose();
  }

  /** Has no effect on a request that is in flight, except that its answer is ignored. */
  dispose(): void {
    this.#disposing.abort();
    this.#members.clear();
  }

  /**
   * Only sets the flag. The list is read by the next reconcile, so a caller that wants it soon
   * must also call `schedule`.
   */
  markDecisionsStale(serverId: string): void {
    const member = this.#members.get(serverId);
    if (member) member.decisionsStale = true;
  }

  /** Merges with a pending reconcile, keeping the earlier of the two times. */
  schedule(delayMs: number): void {
    if (this.#members.size === 0) return;
    const dueAt = Date.now() + delayMs;
    // With a run due in 300 ms, a delay of 1000 changes nothing, while a delay of 0 brings the run
    // forward.
    if (this.#timer.isArmed && this.#timerDueAt <= dueAt) return;
    this.#timerDueAt = dueAt;
    this.#timer.arm(delayMs, () => void this.#reconcile());
  }

  #armPeriodicReconcile(): void {
    this.#periodic.arm(PERIODIC_RECONCILE_MS, () => {
      // Picks up decision changes that no caller reported through `markDecisionsStale`.
      for (const member of this.#members.values()) member.decisionsStale = true;
      this.schedule(0);
      this.#armPeriodicReconcile();
    });
  }

  async #reconcile(): Promise<void> {
    if (this.#isReconciling) {
      // The counts in flight may predate the change that led to this call, so another run follows
      // once the current one ends.
      this.#isQueued = true;
      return;
    }
    const owned = [...this.#members.values()].filter(({ isOwner }) => isOwner());
    if (!owned[0]) return;
    this.#isReconciling = true;
    try {
      const rows = await readCounts(owned[0]);
      // Stale members are left out here, since their badge would mix new counts with an old number
      // of decisions.
      for (const member of owned) if (!member.decisionsStale) this.#publishBadge(member, rows);
      await this.#refreshStaleDecisions(rows);
    } catch (error) {
      // After `dispose` the members are gone, and the failure of an abandoned request is not worth
      // a warning.
      if (this.#members.size > 0) {
        this.#log.warn("Workspace notifier badge reconcile failed", { error: getErrorMessage(error) });
      }
    } finally {
      this.#isReconciling = false;
      if (this.#isQueued) {
        this.#isQueued = false;
        this.schedule(RECONCILE_AGAIN_MS);
      }
    }
  }

  async #refreshStaleDecisions(rows: ReadonlyMap<number, CountRow>): Promise<void> {
    let isFirst = true;
    // Iterates over a copy, because members can be added or removed during the waits below.
    for (const member of [...this.#members.values()]) {
      if (!member.decisionsStale || !member.isOwner()) continue;
      // Waits only between requests, so three stale members cost two pauses, 800 ms in all.
      if (!isFirst) await sleep(DECISIONS_SPACING_MS);
      isFirst = false;
      await this.#refreshDecisions(member);
      this.#publishBadge(member, rows);
    }
  }

  async #refreshDecisions(member: TrackedMember): Promise<void> {
    if (!this.#isMember(member) || !member.decisionsStale) return;
    // Before the request, so that a decision that arrives meanwhile marks the count stale again.
    member.decisionsStale = false;
    try {
      const data = await requestNotifierData(member.target, member.getToken, "/task/decisions");
      member.pendingDecisions = decisionsSchema.safeParse(data).data?.result.length ?? 0;
    } catch {
      // The previous count stays until something marks it stale.
    }
  }

  /**
   * Compares the object and not just the id, because the id may meanwhile belong to a newly added
   * member.
   */
  #isMember(member: TrackedMember): boolean {
    return this.#members.get(member.target.serverId) === member;
  }

  #publishBadge(member: TrackedMember, rows: ReadonlyMap<number, CountRow>): void {
    const row = rows.get(member.target.workspaceUserId);
    // Without a row nothing is reported, which differs from reporting a badge of 0.
    if (!row || !this.#isMember(member)) return;
    this.#onBadge(member.target.serverId, computeBadge(row, member.pendingDecisions));
  }
}

async function readCounts({ target, getToken }: BadgeMember): Promise<ReadonlyMap<number, CountRow>> {
  const data = await requestNotifierData(target, getToken, "/user/workspace-unseen-counts");
  const rows = countsSchema.safeParse(data).data?.result ?? [];
  return new Map(rows.map((row) => [row.workspace_user_id, row]));
}
