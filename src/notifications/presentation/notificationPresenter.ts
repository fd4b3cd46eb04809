/*
 * Creates, updates and replaces native notifications, and reports what happens to them to the page
 * they came from. Creating one registers its source, loads the icon and target, builds the
 * Electron object, attaches listeners and only then shows it. Loading is asynchronous, so the
 * registry's state object for the id serves as the token that tells whether a request is still
 * current. Listeners likewise act only while that state points to their own notification. An
 * update changes the existing object in place, whereas a replacement creates a second one and
 * closes the first afterwards.
 */
import { createHash } from "node:crypto";
import { Notification } from "electron";
import { omitUndefined } from "../../lang/records.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  type DirectNotificationEvent,
  type EmitDirectNotificationEvent,
  findSourceFrame,
} from "../directEvents.ts";
import type { NotificationOptions } from "../notificationOptions.ts";
import type { NotificationRegistry, NotificationState } from "../notificationRegistry.ts";
import {
  getSourceServerReference,
  getSourceServerUrl,
  type NotificationSource,
} from "../notificationSource.ts";
import { resolveNotificationTargetUrl } from "../notificationTarget.shared.ts";
import type { ClickRouting, ListenerContext } from "./clickRouting.ts";
import {
  buildNativeOptions,
  buildWindowsToast,
  getBannerBody,
  getPersistence,
  type NotificationContent,
  toButtons,
} from "./nativeOptions.ts";
import type { ResolveIcon } from "./notificationIcons.ts";
import type { ShownNotifications } from "./shownNotifications.ts";
import type { ToastIconLifetime, ToastIconStore } from "./toastIcons.ts";
import { updateWindowsToastContent } from "./windowsToast.ts";
import { buildWindowsToastXml } from "./windowsToastXml.ts";
import { resolveNotificationWorkspace } from "./workspaceNaming.ts";

const logger = createLogger("notifications");

/** Limits the sounds of notifications that belong to no known workspace. */
const UNATTRIBUTED = "unattributed";

/** An icon cannot be changed after creation, so notifications with different keys are not updated in place. */
export function getIconKey({ icon }: Pick<NotificationOptions, "icon">): string | undefined {
  // Icons may be long data URIs, so a digest of fixed length is kept instead. Two notifications
  // without an icon both have the key undefined and so count as equal.
  return icon ? createHash("sha256").update(icon).digest("base64") : undefined;
}

export interface NotificationRequest {
  readonly id: string;
  readonly options: NotificationOptions;
  readonly source: NotificationSource;
  readonly iconLifetime: ToastIconLifetime;
}

interface Dependencies {
  readonly registry: NotificationRegistry;
  readonly shown: ShownNotifications;
  readonly emitDirectNotificationEvent: EmitDirectNotificationEvent;
  readonly handleClick: ClickRouting["handleNotificationClick"];
  readonly resolveIcon: ResolveIcon;
  readonly toastIcons: ToastIconStore;
  /** Called when the OS refuses to show a notification. */
  readonly noticeBlockedNotifications: (error: string) => void;
}

/** Turns admitted requests into native notifications, and follows each one until it closes. */
export class NotificationPresenter {
  readonly #dependencies: Dependencies;

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies;
  }

  /** Rejects if the notification cannot be shown. Does nothing if the request was superseded meanwhile. */
  async createNotification(request: NotificationRequest, alerts: boolean): Promise<void> {
    const { registry } = this.#dependencies;
    const { id, source } = request;
    if (registry.isNotificationUnavailable()) return;
    // Registered before the first await, so that a later request or a discard during loading can
    // be noticed by comparing state objects.
    const state = registry.rememberNotificationSource(id, source);
    const resolvedSource = state.source;
    const content = await this.#loadContent(request, resolvedSource);
    // The id now belongs to another state or to none. Discarding here would remove that newer
    // state, so this only returns.
    if (registry.notificationStates.get(id) !== state) return;
    if (registry.isNotificationUnavailable()) {
      registry.discardNotificationState(id);
      return;
    }
    try {
      this.#show(request, state, { content, alerts, resolvedSource });
    } catch (error) {
      // Without this, the id would stay registered for a notification that was never shown.
      registry.discardNotificationState(id);
      throw error;
    }
  }

  async #loadContent(
    { options, iconLifetime }: NotificationRequest,
    source: NotificationSource,
  ): Promise<NotificationContent> {
    const { resolveIcon, toastIcons } = this.#dependencies;
    // Each step needs the one before: the target helps to determine the workspace, and the
    // workspace's URL decides whether the icon may be fetched.
    const targetUrl = resolveNotificationTargetUrl(getSourceServerUrl(source), options);
    const workspace = resolveNotificationWorkspace(source, { targetUrl, subtitle: options.subtitle });
    const icon = await resolveIcon(options.icon, workspace.serverUrl);
    const iconPath =
      process.platform === "win32" ? await toastIcons.saveToastIcon(icon, iconLifetime) : undefined;
    return { options, workspace, targetUrl, icon, iconPath };
  }

  #show(
    { id, options }: NotificationRequest,
    state: NotificationState,
    {
      content,
      alerts,
      resolvedSource,
    }: { content: NotificationContent; alerts: boolean; resolvedSource: NotificationSource },
  ): void {
    const { shown } = this.#dependencies;
    const { workspace, targetUrl } = content;
    const { serverReference, serverUrl, subtitle } = workspace;
    const windowsToast = buildWindowsToast(content);
    const notification = new Notification(buildNativeOptions(content, windowsToast));
    // Listeners are attached before the notification is shown, so that an early 'show' or 'failed'
    // is not missed.
    const onClose = this.#listen({ id, notification, serverUrl }, resolvedSource);
    // Fills the existing state object instead of storing a new one, because createNotification and
    // replaceNotification hold references to it. From here on, the new notification's listeners
    // recognise the state as theirs, and those of an earlier one no longer do.
    Object.assign(state, {
      notification,
      onClose,
      source: resolvedSource,
      createdAt: Date.now(),
      subtitle,
      body: options.body ?? "",
      iconKey: getIconKey(options),
      windowsToast,
      pendingShow: true,
      // A replacement keeps the earlier notification's route.
      ...omitUndefined({ serverReference }),
      ...(targetUrl && { targetUrl, isReturnRoute: options.isReturnRoute }),
    });
    // A function, so that a silent notification does not use up the workspace's sound slot. With
    // alerts set and the last sound 1 s ago, the claim fails and the notification is presented
    // quietly.
    const mayAlert = () => alerts && shown.claimNotificationSound(serverReference ?? UNATTRIBUTED);
    shown.presentNotification(notification, state, !options.silent && !mayAlert());
  }

  /** Returns the function to call after closing the notification, in case the OS emits no 'close'. */
  #listen(context: ListenerContext, resolvedSource: NotificationSource): () => void {
    const { registry, shown, emitDirectNotificationEvent, handleClick, noticeBlockedNotifications } =
      this.#dependencies;
    const { id, notification } = context;
    /** Returns undefined if the notification was replaced or discarded. */
    const getState = () => {
      const state = registry.notificationStates.get(id);
      return state?.notification === notification ? state : undefined;
    };
    // The fallback is the source known at creation, for when the state has already gone or belongs
    // to another notification.
    const getSource = () => getState()?.source ?? resolvedSource;

    const close = () => {
      // Read before the state is discarded, since the source stored there may be newer than the
      // fallback.
      const source = getSource();
      registry.discardNotificationState(id);
      void emitDirectNotificationEvent(source, id, { type: "close" });
    };

    /** The user or the OS may close the earlier notification while its replacement is being created. */
    const releaseIfReplaced = (state: NotificationState) => {
      // While a replacement is loading, both share one state. Ending the earlier notification must
      // then detach only that notification: discarding the state would make createNotification
      // drop the replacement.
      if (state.replacing !== notification) return false;
      state.replacing = undefined;
      state.notification = undefined;
      return true;
    };

    notification.on("show", () => {
      const state = getState();
      if (!state) return;
      // The OS may report 'show' after notifications have become unavailable, so the notification
      // is taken down again without telling the page.
      if (registry.isNotificationUnavailable()) {
        registry.discardNotificationState(id);
        closeLateNotification(notification);
        return;
      }
      shown.handleShown(id, state);
      void emitDirectNotificationEvent(getSource(), id, { type: "show" });
    });
    notification.on("close", ({ reason }) => {
      const state = getState();
      if (!state || releaseIfReplaced(state)) return;
      // Only Windows gives a reason.
      if (reason !== "userCanceled" && shown.takeReshowDismissal(state)) return;
      // The toast has moved to the action centre, where it can still be clicked.
      const isStillClickable = process.platform === "win32" && reason === "timedOut";
      // Keeping the state after a Windows timeout lets a later click still find its source and
      // target.
      if (!isStillClickable || registry.isNotificationUnavailable()) close();
    });
    notification.on("failed", (_event, error) => {
      const state = getState();
      if (!state || releaseIfReplaced(state)) return;
      logger.warn("Native notification could not be displayed", error);
      const source = getSource();
      registry.discardNotificationState(id);
      void emitDirectNotificationEvent(source, id, { type: "error" });
      noticeBlockedNotifications(error);
    });
    // The mark makes a later update or replacement alert again, until handleShown clears it. The
    // result tells the caller whether this notification is still current.
    const markAnswered = () => {
      const state = getState();
      if (state) state.isAnswered = true;
      return state !== undefined;
    };
    notification.on("click", () => {
      if (markAnswered()) handleClick(context, close);
    });
    /** If the page can no longer answer, the user is led to where they can do it themselves. */
    const passOn = (event: DirectNotificationEvent) => {
      if (!markAnswered()) return;
      if (findSourceFrame(getSource())) void emitDirectNotificationEvent(getSource(), id, event);
      else handleClick(context, close);
    };
    notification.on("reply", ({ reply }) => passOn({ type: "reply", detail: { reply } }));
    notification.on("action", ({ actionIndex }) =>
      passOn({ type: "action", detail: { index: actionIndex } }),
    );
    return close;
  }

  updateNotification({ id, options, source }: NotificationRequest): void {
    const { registry, shown } = this.#dependencies;
    if (registry.isNotificationUnavailable()) return;
    const state = registry.rememberNotificationSource(id, source);
    const { notification, source: resolvedSource } = state;
    state.serverReference = getSourceServerReference(source) ?? state.serverReference;
    // Before creation has finished there is no native object to change; only the source and server
    // reference have been recorded.
    if (!notification) return;
    // An update means the notification is still wanted, so a close that was waiting for the
    // minimum lifetime is called off.
    shown.cancelPendingClose(state);

    const targetUrl = resolveNotificationTargetUrl(getSourceServerUrl(resolvedSource), options);
    if (targetUrl) Object.assign(state, { targetUrl, isReturnRoute: options.isReturnRoute });
    // Taken before any change, to find out below whether the update altered something visible.
    const shownBefore = describePresentation(notification);
    if (options.subtitle !== undefined) {
      // Uses the target from the state, which already includes the new one if the update brought
      // any.
      const request = { targetUrl: state.targetUrl, subtitle: options.subtitle };
      state.subtitle = resolveNotificationWorkspace(resolvedSource, request).subtitle;
      if (process.platform === "darwin") notification.subtitle = state.subtitle ?? "";
    }
    // An undefined body or subtitle means unchanged. Both must be settled in the state before
    // applyChanges, which builds the banner text from them.
    state.body = options.body ?? state.body;
    applyChanges(notification, options, state);
    if (state.windowsToast) {
      const { title, body, silent, canReply, requireInteraction, actions } = options;
      state.windowsToast = updateWindowsToastContent(
        state.windowsToast,
        { serverReference: state.serverReference, targetUrl },
        {
          title,
          attribution: options.subtitle === undefined ? undefined : state.subtitle,
          body,
          silent: silent === null ? false : silent,
          canReply,
          requireInteraction,
          actions: toButtons(actions),
        },
      );
      // Must precede the comparison below, since the XML is part of it.
      notification.toastXml = buildWindowsToastXml(state.windowsToast);
    }
    const alerts = shouldAlertAgain(options, state);
    // An update that changes nothing visible and need not alert leaves the notification as it is.
    // Otherwise it is shown again, with sound only if it should alert.
    if (alerts || describePresentation(notification) !== shownBefore) {
      shown.requestReshow(id, state, alerts);
    }
  }

  /** The earlier notification stays visible until its successor is shown, and its page sees no 'close'. */
  async replaceNotification(request: NotificationRequest): Promise<void> {
    const { registry, shown } = this.#dependencies;
    const { id, options, source } = request;
    const state = registry.rememberNotificationSource(id, source);
    const earlier = state.notification;
    shown.cancelPendingClose(state);
    // The state is shared with the replacement, so timers set for the earlier notification would
    // otherwise act on the new one.
    shown.cancelPendingReshow(state);
    // Set before creation starts, so that a 'close' or 'failed' of the earlier notification during
    // loading does not end the state.
    state.replacing = earlier;
    try {
      await this.createNotification(request, shouldAlertAgain(options, state));
    } finally {
      if (state.replacing === earlier) state.replacing = undefined;
      // If creation returned early and the earlier notification is still current, it stays. If the
      // new one took over, or failed and its state was discarded, the earlier one is closed; its
      // listeners no longer match the state, so no event reaches the page.
      if (registry.notificationStates.get(id)?.notification !== earlier) closeReplaced(earlier);
    }
  }
}

/** To the user, a notification that is no longer on screen is a new one. */
function shouldAlertAgain({ renotify }: NotificationOptions, { isAnswered }: NotificationState): boolean {
  // With renotify false and isAnswered not yet set, the left side is undefined and the result is
  // false.
  return (renotify || isAnswered) ?? false;
}

function describePresentation({ title, subtitle, body, toastXml }: Notification): string {
  return JSON.stringify([title, subtitle, body, toastXml]);
}

function applyChanges(
  notification: Notification,
  options: NotificationOptions,
  { subtitle, body }: NotificationState,
): void {
  notification.title = options.title;
  notification.body = getBannerBody({ subtitle, body });
  // Undefined keeps the current setting, while null resets it to false.
  if (options.silent !== undefined) notification.silent = options.silent ?? false;
  if (options.canReply !== undefined) notification.hasReply = options.canReply;
  const actions = toButtons(options.actions);
  if (actions) notification.actions = actions;
  Object.assign(notification, getPersistence(options.requireInteraction));
}

function closeLateNotification(notification: Notification): void {
  try {
    notification.close();
  } catch (error) {
    logger.error("Failed to close late notification during shutdown", error);
  }
}

/**
 * Called from a finally block, where a throw would hide the error that made the creation fail.
 */
function closeReplaced(notification: Notification | undefined): void {
  try {
    notification?.close();
  } catch (error) {
    logger.error("Failed to close a replaced notification", error);
  }
}
