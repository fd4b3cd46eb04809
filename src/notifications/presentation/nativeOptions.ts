import type { NativeImage, NotificationAction, NotificationConstructorOptions } from "electron";
import { escapeTextBetweenTags } from "../../lang/markup.shared.ts";
import { omitUndefined } from "../../lang/records.shared.ts";
import { sha256Hex } from "../../lang/sha256.shared.ts";
import type { NotificationOptions } from "../notificationOptions.ts";
import { buildMacNotificationId } from "./toastLaunchArguments.ts";
import { createWindowsToastContent, encodeLaunch } from "./windowsToast.ts";
import { buildWindowsToastXml, type WindowsToastContent } from "./windowsToastXml.ts";
import type { NotificationWorkspace } from "./workspaceNaming.ts";

const GROUP_ID_LENGTH = 16;

export function toButtons(
  actions: NotificationOptions["actions"],
): (NotificationAction & { readonly type: "button"; readonly text: string })[] | undefined {
  return actions?.map(({ title }) => ({ type: "button", text: title }));
}

/**
 * Returns the `body` of a `Notification`. Only macOS has a line for the subtitle. Linux desktops read the body
 * as markup, which Electron does not escape, and some drop everything after a "<" that starts no tag. Quotes stay,
 * because a desktop without markup would show their entities.
 */
export function getBannerBody({ subtitle, body = "" }: { subtitle?: string; body?: string }): string {
  if (process.platform === "darwin") return body;
  const lines = [subtitle, body].filter(Boolean).join("\n");
  return process.platform === "linux" ? escapeTextBetweenTags(lines) : lines;
}

/** The options that keep a notification on screen until the user has dealt with it. */
export function getPersistence(
  requireInteraction: boolean | undefined,
): Pick<NotificationConstructorOptions, "timeoutType" | "urgency"> {
  if (requireInteraction === undefined) return {};
  return {
    timeoutType: requireInteraction ? "never" : "default",
    ...(process.platform === "linux" && { urgency: requireInteraction ? "critical" : "normal" }),
  };
}

export interface NotificationContent {
  readonly options: NotificationOptions;
  readonly workspace: NotificationWorkspace;
  readonly targetUrl: string | undefined;
  readonly icon: NativeImage | undefined;
  /** The icon's file, for a Windows toast. */
  readonly iconPath: string | undefined;
}

export function buildWindowsToast(content: NotificationContent): WindowsToastContent | undefined {
  if (process.platform !== "win32") return undefined;
  const { options, workspace, targetUrl, iconPath } = content;
  const { title, body = "", silent, canReply, requireInteraction, actions } = options;
  return createWindowsToastContent(
    { serverReference: workspace.serverReference, targetUrl },
    {
      title,
      body,
      attribution: workspace.subtitle,
      iconPath,
      requireInteraction,
      silent: silent ?? undefined,
      canReply,
      actions: toButtons(actions),
    },
  );
}

function getNativeId(
  { workspace, targetUrl }: NotificationContent,
  toast: WindowsToastContent | undefined,
): string | undefined {
  if (process.platform !== "darwin") return toast?.notificationId;
  const launch = encodeLaunch({ serverReference: workspace.serverReference, targetUrl });
  return launch && buildMacNotificationId(launch);
}

export function buildNativeOptions(
  content: NotificationContent,
  toast: WindowsToastContent | undefined,
): NotificationConstructorOptions {
  const { options, workspace, icon } = content;
  const { serverReference, subtitle } = workspace;
  const isGrouped = process.platform !== "linux" && serverReference;
  return omitUndefined({
    id: getNativeId(content, toast),
    groupId: isGrouped ? sha256Hex(serverReference).slice(0, GROUP_ID_LENGTH) : undefined,
    title: options.title,
    subtitle: process.platform === "darwin" ? subtitle : undefined,
    body: getBannerBody({ subtitle, body: options.body }),
    icon,
    silent: options.silent ?? undefined,
    hasReply: options.canReply,
    actions: toButtons(options.actions),
    ...getPersistence(options.requireInteraction),
    toastXml: toast && buildWindowsToastXml(toast),
  });
}
