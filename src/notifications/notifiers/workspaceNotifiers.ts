/*
 * Keeps one connected notifier for each eligible workspace and tells the rest of the app which
 * workspaces they serve. Changes of the store, the view, the mode or the pages, as well as a
 * regular clock tick, lead to a reconcile, which stops unwanted notifiers, publishes the served
 * list, updates ownership and schedules missing starts. Having a notifier and owning the workspace
 * are separate: a settled page takes the ownership away, but the connection stays. After a sleep,
 * the running notifiers are woken with the time since which they may have missed events. Stopping
 * is final, because the shared abort signal is never renewed.
 */
import { app, powerMonitor } from "electron";
import { BackgroundTimer } from "../../lang/backgroundTimer.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { memoizeByObject } from "../../lang/memoize.shared.ts";
import { isRecent, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { compareStringsAscending } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { prepareForSignOut } from "../../palvix/accounts/signOut.ts";
import { getStoredAccountForRefresh } from "../../palvix/tokens/refreshableAccounts.ts";
import { captureWorkspaceSeedAuthority } from "../../palvix/tokens/seedAuthority.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { setHomeDiscardPolicy } from "../../serverView/views/safeDiscard.ts";
import { externalMeetingAtom, isExternalTranscriptionLive } from "../../state/live/meetingState.shared.ts";
import { setNotifierServedWorkspaces } from "../../state/live/servedWorkspaces.shared.ts";
import { currentServerAtom, currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { workspaceLifecycleAtom } from "../../state/settings/workspaceSettings.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import { APP_TERMINAL_DRAIN_STARTED, WORKSPACE_VIEW_UNREAD_CHANGED } from "../../store/actions.shared.ts";
import type { RootState } from "../../store/rootState.shared.ts";
import { desktopStore, dispatch, listen, select, watch } from "../../store/store.shared.ts";
import { notificationRegistry } from "../notificationRegistry.ts";
import { NotifierBadges } from "./notifierBadges.ts";
import { buildNotifierTarget, isSameNotifierTarget, type NotifierTarget } from "./notifierTarget.ts";
import { RingHandover } from "./ringing/ringHandover.ts";
import { RingTone } from "./ringTone.ts";
import { SettledPages } from "./settledPages.ts";
import { WorkspaceNotifier } from "./workspaceNotifier.ts";

const logger = createLogger("notifications/notifier");

/**
 * How long a workspace is left to its page after its notifier gave up.
 */
const UNHEALTHY_RETRY_MS = 10 * MS_PER_MINUTE;
/** Spreads the connections of many workspaces. */
const CONNECT_STAGGER_MS = 150;
/**
 * Ticks are normally 15 s apart, so one can be up to 15 s late before the distance counts as a
 * sleep.
 */
const CLOCK_TICK_MS = 15_000;
/** If two clock ticks are further apart, the machine was asleep. */
const SLEEP_GAP_MS = 30_000;
const MAX_WORKSPACE_BADGE_COUNT = 9999;

const isEnabled = () => desktopStore.get(workspaceLifecycleAtom) !== "always-live";

/** Memoized twice, because the server records change with every badge and title. */
const targetBuilderFor = memoizeByObject((workspaces: readonly WorkspaceEntry[]) =>
  memoizeByObject((server: Server) => buildNotifierTarget(server, workspaces)),
);

/** Leaves out the workspaces of accounts that are being signed out. */
function selectTargets({ servers, palvix }: RootState): readonly NotifierTarget[] {
  // The mode is not part of `RootState`, so the store watches do not notice its changes, and
  // `start` subscribes to it separately.
  if (!isEnabled()) return [];
  return servers
    .map(targetBuilderFor(palvix.workspaces))
    .filter((target) => target !== undefined)
    .filter(({ accountUserHash }) => getStoredAccountForRefresh(palvix, accountUserHash) !== undefined)
    .filter(({ accountUserHash }) => captureWorkspaceSeedAuthority(accountUserHash)());
}

/**
 * Compares by position. A mere change of order therefore causes a reconcile too, but that one
 * matches by server id and leaves the running notifiers alone.
 */
function haveSameTargets(left: readonly NotifierTarget[], right: readonly NotifierTarget[]): boolean {
  return (
    left.length === right.length && left.every((target, index) => isSameNotifierTarget(target, right[index]!))
  );
}

/**
 * Runs a notifier for each signed-in workspace, so that the workspace's page can be discarded. While the
 * workspace has a settled page, its notifier stays connected but shows nothing.
 */
export class WorkspaceNotifiers {
  readonly #ringTone = new RingTone();
  /**
   * Aborted once, in `stop`. The timers of this class get its signal, and `#isStopped` reads it.
   */
  readonly #stopping = new AbortController();
  readonly #undos: Undo[] = [];
  /**
   * Holds only running notifiers. An entry is removed before its notifier is stopped.
   */
  readonly #notifiers = new Map<string, WorkspaceNotifier>();
  /** The notifier started last for each workspace, even if it has stopped. */
  readonly #latestNotifiers = new Map<string, WorkspaceNotifier>();
  /**
   * At most one timer for each workspace, removed when it fires or when the workspace is no longer
   * wanted.
   */
  readonly #pendingStarts = new Map<string, BackgroundTimer>();
  /** When each workspace's notifier last gave up. */
  readonly #unhealthyAt = new Map<string, number>();
  readonly #badges = new NotifierBadges((serverId, badge) => this.#applyBadge(serverId, badge), logger);
  /**
   * Lets a page that settles, reloads or disappears change the ownership at once instead of at the
   * next clock tick.
   */
  readonly #pages = new SettledPages(() => this.reconcileNotifiers());
  readonly #rings = new RingHandover({
    findCalls: (target) => {
      const notifier = this.#notifiers.get(target.serverId);
      // A notifier that was started for a changed target does not answer for the rings of the
      // earlier one.
      return notifier && isSameNotifierTarget(notifier.target, target) ? notifier.calls : undefined;
    },
    captureTarget: (target) => this.#captureTarget(target),
    isNotifierOwner: (serverId) => this.isNotifierOwner(serverId),
  });
  /**
   * The owned workspaces as of the last `#refreshOwnership`, which runs on more occasions than the
   * clock tick.
   */
  #ownedLastTick: ReadonlySet<string> = new Set();
  #lastTargets: readonly NotifierTarget[] = [];
  #lastPublishedServed = "";
  /**
   * Set from a suspend until the next resume or unlock. Meanwhile the clock leaves the wake-up to
   * `#handleAwake`.
   */
  #suspendedAt: number | undefined;
  /**
   * Moved on by each clock tick as well, so it is the last moment at which the machine was known
   * to be awake.
   */
  #lastAwakeAt = Date.now();

  /** Runs until the quit drain begins. */
  start(): void {
    // The drain may have begun while this module was being loaded.
    if (notificationRegistry.isNotificationUnavailable()) return;
    this.#undos.push(listen(APP_TERMINAL_DRAIN_STARTED, () => this.stop()));
    setHomeDiscardPolicy((serverId) => this.canDiscardWorkspacePage(serverId));
    this.#undos.push(() => setHomeDiscardPolicy(null));
    const reconcile = () => this.reconcileNotifiers();
    // The watched parts of the store often change without affecting a target, so these changes are
    // compared first.
    const reconcileIfChanged = () => {
      if (!haveSameTargets(select(selectTargets), this.#lastTargets)) reconcile();
    };
    // Preparing a sign-out reconciles as well: `selectTargets` then leaves the account's
    // workspaces out, and their notifiers are stopped.
    this.#undos.push(
      watch((state) => state.servers, reconcileIfChanged),
      watch((state) => state.palvix.workspaces, reconcileIfChanged),
      watch((state) => state.palvix.accounts, reconcileIfChanged),
      watch((state) => state.palvix.pendingLogin, reconcileIfChanged),
      desktopStore.sub(currentViewAtom, reconcile),
      desktopStore.sub(workspaceLifecycleAtom, () => {
        logger.info("Workspace lifecycle mode changed", { mode: isEnabled() ? "lazy" : "always-live" });
        reconcile();
      }),
      prepareForSignOut(reconcile),
      this.#watchPower(),
      this.#watchNewPages(),
      this.#startClock(),
    );
    // Schedules the notifiers of the workspaces that are already signed in, without waiting for a
    // change or the first tick.
    reconcile();
  }

  /** Does not publish the served workspaces, because the root page would load their pages. */
  stop(): void {
    if (this.#isStopped) return;
    // Has to come first: `#publishServedWorkspaces` and `reconcileNotifiers` return early from
    // here on, so stopping the notifiers below publishes nothing.
    this.#stopping.abort();
    for (const undo of this.#undos) undo();
    this.#pages.stop();
    for (const serverId of [...this.#notifiers.keys()]) this.#stopNotifier(serverId);
    // Comes after the notifiers, because the `stop` of each still removes its workspace from the
    // badges.
    this.#badges.dispose();
    this.#ringTone.shutdownNotifierAudio();
  }

  /** True if the workspace has no settled page, so that its notifier must notify. */
  isNotifierOwner(serverId: string): boolean {
    // `hasSettledPage` also starts to watch the workspace's pages, and is reached only if a
    // notifier exists.
    return isEnabled() && this.#notifiers.has(serverId) && !this.#pages.hasSettledPage(serverId);
  }

  canDiscardWorkspacePage(serverId: string): boolean {
    const selected = desktopStore.get(currentServerAtom);
    const { status, pausedAt } = desktopStore.get(externalMeetingAtom);
    // A paused meeting counts as being transcribed, whatever its status is.
    const isTranscribing = isExternalTranscriptionLive(status) || pausedAt !== null;
    const isSelected = selected !== undefined && getServerId(selected) === serverId;
    // Stricter than `isServing`, which stays true during the grace period after a lost connection.
    // A page must not be let go while nothing is connected in its place.
    const isReady = this.#notifiers.get(serverId)?.isReady ?? false;
    return isEnabled() && isReady && !isSelected && !isTranscribing;
  }

  reconcileNotifiers(): void {
    if (this.#isStopped) return;
    this.#lastTargets = select(selectTargets);
    const wanted = new Map(this.#lastTargets.map((target) => [target.serverId, target]));
    // A start that is still wanted keeps its timer, so frequent reconciles do not put it off.
    for (const [serverId, start] of this.#pendingStarts) {
      if (wanted.has(serverId)) continue;
      start.cancel();
      this.#pendingStarts.delete(serverId);
    }
    // A notifier keeps its target for life. If the target has changed, the old notifier is stopped
    // here, and `#scheduleStarts` arranges a new one in the same pass.
    for (const [serverId, { target }] of [...this.#notifiers]) {
      const wantedTarget = wanted.get(serverId);
      if (!wantedTarget || !isSameNotifierTarget(wantedTarget, target)) this.#stopNotifier(serverId);
    }
    this.#publishServedWorkspaces();
    this.#refreshOwnership();
    this.#scheduleStarts();
  }

  get #isStopped(): boolean {
    return this.#stopping.signal.aborted;
  }

  /**
   * No timer ends the block. The first reconcile after the ten minutes does, which the clock
   * brings about one tick later at most.
   */
  #isBlocked(serverId: string): boolean {
    return isRecent(this.#unhealthyAt.get(serverId) ?? 0, UNHEALTHY_RETRY_MS);
  }

  #scheduleStarts(): void {
    const missing = this.#lastTargets.filter(
      ({ serverId }) =>
        !this.#notifiers.has(serverId) && !this.#pendingStarts.has(serverId) && !this.#isBlocked(serverId),
    );
    for (const [index, { serverId }] of missing.entries()) {
      const start = new BackgroundTimer(this.#stopping.signal);
      this.#pendingStarts.set(serverId, start);
      // The index counts only the workspaces missing in this pass: the first starts after 0 ms,
      // the second after 150 ms and the fifth after 600 ms.
      start.arm(index * CONNECT_STAGGER_MS, () => {
        this.#pendingStarts.delete(serverId);
        this.#startNotifier(serverId);
      });
    }
  }

  #startNotifier(serverId: string): void {
    // Selected afresh, because the account may have been signed out or the target changed while
    // the start was waiting.
    const target = select(selectTargets).find((candidate) => candidate.serverId === serverId);
    if (!target || this.#notifiers.has(serverId) || this.#isBlocked(serverId)) return;
    const notifier = new WorkspaceNotifier(target, {
      isOwner: () => this.isNotifierOwner(serverId),
      badges: this.#badges,
      ringTone: this.#ringTone,
      onRingChange: (ring) => this.#rings.handleRingChange(target, ring),
      onUnhealthy: (reason) => {
        // Recorded before the notifier is stopped, so that the next reconcile finds the workspace
        // blocked and does not start it again.
        this.#unhealthyAt.set(serverId, Date.now());
        logger.warn("Workspace notifier unhealthy; the workspace page stays live", { serverId, reason });
        this.#stopNotifier(serverId);
      },
      onReady: () => {
        logger.info("Workspace notifier ready", { serverId });
        this.#publishServedWorkspaces();
      },
      onServingLost: () => {
        logger.warn("Workspace notifier has been disconnected too long; the workspace page comes back", {
          serverId,
        });
        this.#publishServedWorkspaces();
      },
    });
    // Registered before `start`, because `isNotifierOwner` is false for a workspace without an
    // entry.
    this.#notifiers.set(serverId, notifier);
    this.#latestNotifiers.set(serverId, notifier);
    notifier.start();
  }

  #stopNotifier(serverId: string): void {
    const notifier = this.#notifiers.get(serverId);
    if (!notifier) return;
    // Removed first, so that `isNotifierOwner` is already false if the notifier reports a ring
    // while it stops. Such a ring is then withdrawn, not announced again.
    this.#notifiers.delete(serverId);
    this.#rings.withdraw(notifier.target);
    notifier.stop();
    this.#publishServedWorkspaces();
  }

  /**
   * The returned function compares with the notifier started last, which stays recorded after it
   * stops. A notifier that has merely stopped thus does not void the capture, but a newer one
   * does, as does a target that is no longer selected.
   */
  #captureTarget(target: NotifierTarget): () => NotifierTarget | undefined {
    const notifier = this.#latestNotifiers.get(target.serverId);
    return () => {
      if (this.#isStopped || this.#latestNotifiers.get(target.serverId) !== notifier) return undefined;
      return select(selectTargets).find((candidate) => isSameNotifierTarget(candidate, target));
    };
  }

  #refreshOwnership(): void {
    const wasOwned = this.#ownedLastTick;
    const owned = [...this.#notifiers.keys()].filter((serverId) => this.isNotifierOwner(serverId));
    this.#ownedLastTick = new Set(owned);
    // Only workspaces that changed hands need work. Those of stopped notifiers are not visited,
    // since `#stopNotifier` has withdrawn their rings.
    for (const [serverId, { target, calls }] of this.#notifiers) {
      const isOwned = this.#ownedLastTick.has(serverId);
      if (isOwned === wasOwned.has(serverId)) continue;
      calls.refreshRinger();
      // Announces the current ring if the notifier has taken over, and withdraws it if a page has.
      this.#rings.handleRingChange(target, calls.currentRing);
      // Frames do not reach the badges while a page owns the workspace, so the badges have to
      // catch up when the notifier takes over.
      if (isOwned) this.#badges.reconnected(serverId);
    }
  }

  #applyBadge(serverId: string, badge: number): void {
    // While a page owns the workspace, a count from here must not replace the page's own.
    if (!this.isNotifierOwner(serverId)) return;
    // A badge of 12 stays 12, 12,000 becomes 9999, and 0 becomes undefined.
    const count = badge > 0 ? Math.min(badge, MAX_WORKSPACE_BADGE_COUNT) : undefined;
    dispatch({ type: WORKSPACE_VIEW_UNREAD_CHANGED, payload: { url: serverId, badge: count } });
  }

  #publishServedWorkspaces(): void {
    if (this.#isStopped) return;
    const serving = [...this.#notifiers]
      .filter(([, { isServing }]) => isServing)
      .map(([serverId]) => serverId);
    // Sorting makes the key depend on which workspaces are served and not on the order of their
    // starts, so an unchanged set is not published again.
    const served = serving.toSorted(compareStringsAscending);
    const key = served.join("\n");
    if (key === this.#lastPublishedServed) return;
    this.#lastPublishedServed = key;
    setNotifierServedWorkspaces(served);
  }

  #watchPower(): Undo {
    const power = listenTo(powerMonitor);
    const handleAwake = () => this.#handleAwake();
    power.on("suspend", () => {
      this.#suspendedAt = Date.now();
    });
    power.on("resume", handleAwake);
    power.on("unlock-screen", handleAwake);
    return power.stop;
  }

  /**
   * Resume and unlock often follow each other. The first one clears `#suspendedAt` and moves
   * `#lastAwakeAt`, so an unlock soon after a resume wakes nothing.
   */
  #handleAwake(): void {
    const now = Date.now();
    // Without a suspend event, an unlock 40 s after the last tick still counts as a sleep, but one
    // after 10 s does not.
    const hasSlept = this.#suspendedAt !== undefined || now - this.#lastAwakeAt > SLEEP_GAP_MS;
    const since = this.#suspendedAt ?? this.#lastAwakeAt;
    this.#suspendedAt = undefined;
    this.#lastAwakeAt = now;
    if (hasSlept) this.#wakeNotifiers(since, "resume");
  }

  /** Also notices a sleep that the OS did not report, and the end of every grace period. */
  #startClock(): Undo {
    // Set again here, so that time spent between construction and start is not taken for a sleep.
    this.#lastAwakeAt = Date.now();
    const clock = setInterval(() => {
      const now = Date.now();
      const isGap = this.#suspendedAt === undefined && now - this.#lastAwakeAt > SLEEP_GAP_MS;
      // If the last tick was 100 s ago, the notifiers are told that they may have missed events
      // since that tick. This must precede the update of `#lastAwakeAt`.
      if (isGap) this.#wakeNotifiers(this.#lastAwakeAt, "clock-gap");
      this.#lastAwakeAt = now;
      this.reconcileNotifiers();
    }, CLOCK_TICK_MS).unref();
    return () => clearInterval(clock);
  }

  /** Wakes one notifier after the other, so that they do not all connect at once. */
  #wakeNotifiers(since: number, reason: string): void {
    // Done for all of them before the staggered wakes. A grace period that ran on through the
    // sleep could otherwise end before its notifier has had a chance to reconnect.
    for (const notifier of this.#notifiers.values()) notifier.restartDownGrace();
    for (const [index, [serverId, notifier]] of [...this.#notifiers].entries()) {
      new BackgroundTimer(this.#stopping.signal).arm(index * CONNECT_STAGGER_MS, () => {
        // The notifier may be stopped or replaced before its turn comes. A replacement makes its
        // own connection.
        if (this.#notifiers.get(serverId) === notifier) notifier.wake(since, reason);
      });
    }
  }

  /** A page is registered for its workspace just after it was created, and before it loads. */
  #watchNewPages(): Undo {
    const application = listenTo(app);
    application.on("web-contents-created", (_event, contents) => {
      // Checking the ownership also makes `SettledPages` watch the new page, which would otherwise
      // wait for the next reconcile.
      contents.once("did-start-loading", () =>
        setImmediate(() => !this.#isStopped && this.#refreshOwnership()),
      );
    });
    return application.stop;
  }
}
