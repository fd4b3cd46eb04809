/*
 * Shows a system notification when a download ends, and reveals the file when it is clicked. The
 * path travels in two ways: in the click handler while the app runs, and encoded in the
 * notification's id or toast XML on macOS and Windows. The module keeps a strong reference to the
 * latest ten notifications, since nothing else here holds them.
 */
import { randomUUID } from "node:crypto";
import { Notification, type NotificationConstructorOptions } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { showDownloadedFile } from "../../notifications/earlierNotifications.ts";
import { getBannerBody } from "../../notifications/presentation/nativeOptions.ts";
import {
  buildMacNotificationId,
  encodeDownloadLaunchArguments,
} from "../../notifications/presentation/toastLaunchArguments.ts";
import { buildWindowsToastXml, getToastLabels } from "../../notifications/presentation/windowsToastXml.ts";
import { getDownloadName } from "./downloadFiles.ts";

const MAX_RETAINED_NOTIFICATIONS = 10;

/**
 * Each value is also the last part of a translation key, `downloads.completed` for example, so a
 * new one needs a text.
 */
export type DownloadResult = "completed" | "cancelled" | "interrupted";

/** A garbage-collected notification no longer emits 'click', and macOS removes it from Notification Center. */
const retainedNotifications = new Set<Notification>();

/** The options that put the file's path into the notification, for a click after a restart. */
function getLaunchOptions(
  filePath: string,
  content: { readonly title: string; readonly body: string; readonly silent: boolean },
): NotificationConstructorOptions {
  const launch = encodeDownloadLaunchArguments(filePath);
  // Without launch arguments, the notification still works through its click handler.
  if (!launch) return {};
  if (process.platform === "darwin") return { id: buildMacNotificationId(launch) };
  if (process.platform !== "win32") return {};
  // The same id goes into the options and the XML, so the two must not be generated separately.
  const id = randomUUID();
  const toastXml = buildWindowsToastXml({ ...content, notificationId: id, launch, labels: getToastLabels() });
  return { id, toastXml };
}

function retainUntilClicked(notification: Notification, filePath: string): void {
  retainedNotifications.add(notification);
  if (retainedNotifications.size > MAX_RETAINED_NOTIFICATIONS) {
    // A set iterates in insertion order, so its first value is the oldest. The eleventh
    // notification pushes out the first.
    retainedNotifications.delete(retainedNotifications.values().next().value!);
  }
  notification.on("click", () => {
    retainedNotifications.delete(notification);
    if (filePath) void showDownloadedFile(filePath);
  });
}

/** `savePath` is empty for a download that was not completed. */
export function showDownloadResult(fileName: string, result: DownloadResult, savePath = ""): void {
  if (!Notification.isSupported()) return;
  const content = {
    title: t(`downloads.${result}`),
    body: getDownloadName(fileName),
    silent: result !== "interrupted",
  };
  const launchOptions = getLaunchOptions(savePath, content);
  // The toast XML gets the plain body from `content`, while the banner gets the one prepared by
  // `getBannerBody`. The launch options are spread last.
  const notification = new Notification({ ...content, body: getBannerBody(content), ...launchOptions });
  retainUntilClicked(notification, savePath);
  notification.show();
}
