import { access } from "node:fs/promises";
import { Notification, shell } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { revealRootWindowForUserActivation } from "../rootWindow/visibility.ts";
import { findServerById } from "../servers/serverIdentity.shared.ts";
import { getKnownServers } from "../serverView/serverReferences.ts";
import { notificationRegistry } from "./notificationRegistry.ts";
import { resolveToastActivation, type ToastActivation } from "./presentation/toastActivation.ts";
import { readMacNotificationLaunch } from "./presentation/toastLaunchArguments.ts";
import { focusWorkspace, focusWorkspaceTarget } from "./presentation/workspaceFocus.ts";

/* Clicks on notifications whose `Notification` object is gone, usually because Zorbel was restarted. */

const logger = createLogger("notifications");

async function revealForToastActivation(): Promise<void> {
  try {
    await revealRootWindowForUserActivation();
  } catch (error) {
    logger.warn("Failed to reveal Zorbel for a toast activation", error);
  }
}

/** Selects the file in the OS's file manager, or shows Zorbel if the file is gone. */
export async function showDownloadedFile(filePath: string): Promise<void> {
  const exists = await access(filePath).then(
    () => true,
    () => false,
  );
  if (exists) shell.showItemInFolder(filePath);
  else await revealForToastActivation();
}

function isLiveToast(notificationId: string): boolean {
  const states = [...notificationRegistry.notificationStates.values()];
  return states.some(({ windowsToast }) => windowsToast?.notificationId === notificationId);
}

export function handleToastActivation(activation: ToastActivation): void {
  if (notificationRegistry.isNotificationUnavailable()) return;
  const decision = resolveToastActivation(activation, {
    isKnownServer: (reference) => findServerById(getKnownServers(), reference) !== undefined,
    isLiveToast,
  });
  if (decision.kind === "ignore") return;
  if (decision.kind === "show-download") {
    void showDownloadedFile(decision.filePath);
    return;
  }
  void revealForToastActivation();
  if (decision.kind === "reveal") return;
  const { serverReference, targetUrl } = decision;
  if (targetUrl) focusWorkspaceTarget(serverReference, targetUrl);
  else focusWorkspace(serverReference);
}

/** Does nothing if the id is not one of ours, such as when the app was started otherwise. */
export function handleMacNotificationClick(notificationId: string | undefined): void {
  const launch = readMacNotificationLaunch(notificationId);
  if (launch) handleToastActivation({ type: "click", arguments: launch });
}

/** Routes clicks on the notifications that an earlier run left in the macOS notification centre. */
export class RestoredMacNotifications {
  /** Keeps the notifications alive: a garbage-collected one emits no events. */
  readonly #restoredMacNotifications = new Set<Notification>();

  async restoreMacNotifications(): Promise<void> {
    for (const notification of await Notification.getHistory()) {
      const launch = readMacNotificationLaunch(notification.id);
      if (launch) this.#follow(notification, launch);
    }
  }

  #follow(notification: Notification, launch: string): void {
    this.#restoredMacNotifications.add(notification);
    const activate = () => {
      if (this.#restoredMacNotifications.delete(notification))
        handleToastActivation({ type: "click", arguments: launch });
    };
    notification.once("click", activate);
    notification.once("action", activate);
    notification.once("reply", activate);
    notification.once("close", () => this.#restoredMacNotifications.delete(notification));
  }

  forget(): void {
    this.#restoredMacNotifications.clear();
  }
}
