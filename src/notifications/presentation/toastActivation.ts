/*
 * Turns what Windows reports about a toast into a decision, without acting on it. A click carries
 * the launch argument itself, while a button or reply carries a query string with the launch
 * argument inside. Both end in `routeEarlierToast`, unless the click is for a download or the
 * button's toast is still live.
 */
import type { ActivationArguments } from "electron";
import {
  currentToastRunId,
  decodeDownloadLaunchArguments,
  decodeToastLaunchArguments,
} from "./toastLaunchArguments.ts";
import { BUTTON_LAUNCH_KEY } from "./windowsToastXml.ts";

export type ToastActivation = Pick<ActivationArguments, "type" | "arguments">;

export type ToastActivationDecision =
  | { readonly kind: "ignore" }
  | { readonly kind: "reveal" }
  | { readonly kind: "show-download"; readonly filePath: string }
  | { readonly kind: "route"; readonly serverReference: string; readonly targetUrl?: string };

interface KnownTargets {
  isKnownServer(serverReference: string): boolean;
  /** Whether the toast's own `Notification` is still alive and receives the event. */
  isLiveToast(notificationId: string): boolean;
}

function routeEarlierToast(launch: unknown, { isKnownServer }: KnownTargets): ToastActivationDecision {
  const target = decodeToastLaunchArguments(launch);
  // A body click from this run only reveals the app, because its live `Notification` gets the
  // event as well and would route it a second time.
  if (!target || target.runId === currentToastRunId || !isKnownServer(target.serverReference)) {
    return { kind: "reveal" };
  }
  const { serverReference, targetUrl } = target;
  return { kind: "route", serverReference, targetUrl };
}

/** Windows reports every click on a toast this way, in addition to the events of a live `Notification`. */
export function resolveToastActivation(
  { type, arguments: args }: ToastActivation,
  known: KnownTargets,
): ToastActivationDecision {
  if (type === "click") {
    const filePath = decodeDownloadLaunchArguments(args);
    return filePath ? { kind: "show-download", filePath } : routeEarlierToast(args, known);
  }
  if (type !== "action" && type !== "reply") return { kind: "ignore" };
  // For example, `type=action&action=0&launch=…&tag=…`. Without a launch field, `get` returns
  // null, which decodes to no target and so to "reveal".
  const button = new URLSearchParams(args);
  if (known.isLiveToast(button.get("tag") ?? "")) return { kind: "ignore" };
  return routeEarlierToast(button.get(BUTTON_LAUNCH_KEY), known);
}
