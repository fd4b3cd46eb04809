import { t } from "../../i18n/translate.shared.ts";
import { BackgroundTimer } from "../../lang/backgroundTimer.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getFreshAccountAccessToken } from "../../palvix/tokens/accountAccessToken.ts";
import { NotificationCenterNotifier } from "./centerNotifier.ts";
import { ChatNotifier } from "./chat/chatNotifier.ts";
import type { NotifierBadges } from "./notifierBadges.ts";
import { createNotifierDelivery, type NotifierDelivery } from "./notifierDelivery.ts";
import type { NotifierLog } from "./notifierRequests.ts";
import { NotifierSocket } from "./notifierSocket.ts";
import type { NotifierTarget, TokenSource } from "./notifierTarget.ts";
import { CallNotifier, type CallNotifierHooks } from "./ringing/callNotifier.ts";

const SERVING_DOWN_GRACE_MS = 90_000;
/** A timer that is this late was held up by the machine sleeping. */
const SLEEP_LATE_MS = 30_000;
/** The waits before the calls are read again. */
const SNAPSHOT_RETRY_DELAYS_MS = [2000, 5000, 15_000];
/** Covers a difference between the local clock and the service's. */
const CATCH_UP_SKEW_MS = 30_000;

const logger = createLogger("notifications/notifier");

export interface WorkspaceNotifierHooks extends Pick<CallNotifierHooks, "ringTone" | "onRingChange"> {
  /** True while no page serves the workspace. */
  readonly isOwner: () => boolean;
  readonly badges: NotifierBadges;
  /** The notifier cannot serve the workspace, and must be stopped. */
  readonly onUnhealthy: (reason: string) => void;
  readonly onReady: () => void;
  /** The connection has been down for longer than `SERVING_DOWN_GRACE_MS`. */
  readonly onServingLost: () => void;
}

function createWorkspaceLog({ subdomain }: NotifierTarget): NotifierLog {
  const prefix = `[${subdomain}]`;
  return {
    info: (message, ...details) => logger.info(`${prefix} ${message}`, ...details),
    warn: (message, ...details) => logger.warn(`${prefix} ${message}`, ...details),
  };
}

/** Notifies of everything that happens in one workspace, in place of its page. */
export class WorkspaceNotifier {
  readonly target: NotifierTarget;
  readonly calls: CallNotifier;
  readonly #hooks: WorkspaceNotifierHooks;
  readonly #getToken: TokenSource;
  readonly #log: NotifierLog;
  readonly #delivery: NotifierDelivery;
  readonly #chat: ChatNotifier;
  readonly #center: NotificationCenterNotifier;
  readonly #socket: NotifierSocket;
  readonly #stopping = new AbortController();
  readonly #downGrace = new BackgroundTimer(this.#stopping.signal);
  readonly #snapshotRetry = new BackgroundTimer(this.#stopping.signal);
  /** Start of the period in which events may have been missed. */
  #gapStartedAt: number | undefined;
  #isDown = false;
  #isReady = false;
  #everReady = false;
  /** Counts connections and disconnections. */
  #connectionEpoch = 0;

  constructor(target: NotifierTarget, hooks: WorkspaceNotifierHooks) {
    this.target = target;
    this.#hooks = hooks;
    this.#log = createWorkspaceLog(target);
    const getToken: TokenSource = (rejected) => getFreshAccountAccessToken(target.accountUserHash, rejected);
    const isOwner = () => !this.#isStopped && hooks.isOwner();
    const log = this.#log;
    const { badges, ringTone, onRingChange } = hooks;
    this.#getToken = getToken;
    this.#delivery = createNotifierDelivery(target, isOwner);
    this.#chat = new ChatNotifier(target, getToken, this.#delivery, log);
    this.#center = new NotificationCenterNotifier(target, getToken, this.#delivery, () =>
      badges.decisionsChanged(target.serverId),
    );
    const callHooks = { onRingChange, canRingAudibly: isOwner, ringTone };
    this.calls = new CallNotifier(target, getToken, callHooks, log);
    this.#socket = new NotifierSocket(
      target,
      getToken,
      {
        onFrame: (type, data) => this.#handleFrame(type, data),
        onAuthenticated: (isReconnect, userId) => this.#handleAuthenticated(isReconnect, userId),
        onDown: () => this.#handleDown(),
        onUnhealthy: hooks.onUnhealthy,
      },
      log,
    );
  }

  /** True if nothing would be missed without the workspace's page. */
  get isReady(): boolean {
    return this.#isReady;
  }

  /** Also true for a while after the connection was lost. */
  get isServing(): boolean {
    return this.#everReady && !this.#isStopped && (!this.#isDown || this.#downGrace.isArmed);
  }

  start(): void {
    this.#hooks.badges.add({
      target: this.target,
      getToken: this.#getToken,
      isOwner: this.#delivery.isOwner,
    });
    this.#socket.start();
  }

  /** A stopped notifier cannot be started again. */
  stop(): void {
    this.#stopping.abort();
    this.#socket.stop();
    this.#chat.stop();
    this.calls.stop();
    this.#hooks.badges.remove(this.target.serverId);
  }

  /** Reconnects, and then tells the user what was missed since `since`. */
  wake(since: number, reason: string): void {
    this.#gapStartedAt = Math.min(this.#gapStartedAt ?? since, since);
    this.#socket.reconnectNow(reason);
  }

  /** Starts the grace period of a lost connection again. Call after a sleep. */
  restartDownGrace(): void {
    if (this.#isDown) this.#armDownGrace();
  }

  get #isStopped(): boolean {
    return this.#stopping.signal.aborted;
  }

  #handleFrame(type: string, data: unknown): void {
    if (this.#delivery.isOwner()) this.#hooks.badges.handleFrame(this.target.serverId, type, data);
    if (type.startsWith("messenger:")) this.#chat.handleFrame(type, data);
    else if (type === "notification") this.#center.handleFrame(data);
    else if (type.startsWith("meeting:ring")) this.calls.handleFrame(type, data);
  }

  #handleAuthenticated(isReconnect: boolean, userId: number): void {
    this.#center.setUserId(userId);
    this.calls.setUserId(userId);
    this.#connectionEpoch += 1;
    this.#isReady = false;
    this.#isDown = false;
    this.#downGrace.cancel();
    this.#chat.onAuthenticated();
    this.#hooks.badges.reconnected(this.target.serverId);
    void this.#confirmReady(this.#connectionEpoch);
    const gapStartedAt = this.#gapStartedAt;
    this.#gapStartedAt = undefined;
    if (isReconnect && gapStartedAt !== undefined) void this.#catchUp(gapStartedAt - CATCH_UP_SKEW_MS);
  }

  /** Without knowing which call rings, the notifier cannot replace the page. */
  async #confirmReady(epoch: number, attempt = 0): Promise<void> {
    const isConfirmed = await this.calls.reconcile();
    if (this.#isStopped || this.#connectionEpoch !== epoch) return;
    if (isConfirmed) {
      this.#isReady = true;
      this.#everReady = true;
      this.#hooks.onReady();
      return;
    }
    const retryMs = SNAPSHOT_RETRY_DELAYS_MS[attempt];
    if (retryMs === undefined) this.#hooks.onUnhealthy("call-snapshot-unavailable");
    else this.#snapshotRetry.arm(retryMs, () => void this.#confirmReady(epoch, attempt + 1));
  }

  #handleDown(): void {
    this.#connectionEpoch += 1;
    this.#isReady = false;
    this.#gapStartedAt ??= Date.now();
    this.#isDown = true;
    this.#armDownGrace();
  }

  #armDownGrace(): void {
    const armedAt = Date.now();
    this.#downGrace.arm(SERVING_DOWN_GRACE_MS, () => {
      const hasSlept = Date.now() - armedAt > SERVING_DOWN_GRACE_MS + SLEEP_LATE_MS;
      if (hasSlept) this.#armDownGrace();
      else this.#hooks.onServingLost();
    });
  }

  async #catchUp(since: number): Promise<void> {
    if (!this.#delivery.isOwner()) return;
    try {
      const [items, rooms] = await Promise.all([
        this.#center.takeMissed(since),
        this.#chat.countMissedConversations(since),
      ]);
      if (this.#isStopped || items.length + rooms === 0) return;
      await this.#chat.ensureFreshSetting();
      if (this.#chat.externalAlertsAllowed) this.#presentCatchUp(rooms, items.length);
    } catch (error) {
      this.#log.warn("Workspace notifier catch-up failed", { error: getErrorMessage(error) });
    }
  }

  #presentCatchUp(rooms: number, items: number): void {
    const parts = [
      rooms > 0 && t("notifier.catchUp.chats", { count: rooms }),
      items > 0 && t("notifier.catchUp.notifications", { count: items }),
    ];
    const tag = `catch-up:${this.target.workspaceId}`;
    // An update without `redirectUrl` would keep that of the earlier summary.
    this.#delivery.retract(tag);
    this.#delivery.present({
      tag,
      title: parts.filter(Boolean).join(" · "),
      body: t("notifier.catchUp.body"),
      redirectUrl: items === 0 ? new URL("/chats", this.target.serverUrl).href : undefined,
      renotify: true,
    });
  }
}
