import { randomUUID } from "node:crypto";
import { omitUndefined } from "../../lang/records.shared.ts";
import { currentToastRunId, encodeToastLaunchArguments } from "./toastLaunchArguments.ts";
import { getToastLabels, type WindowsToastContent } from "./windowsToastXml.ts";

interface ToastTarget {
  readonly serverReference: string | undefined;
  readonly targetUrl: string | undefined;
}

type ToastFields = Partial<Omit<WindowsToastContent, "notificationId" | "launch" | "labels">>;

/** Describes what a click on a notification of this process opens, for the process that receives the click. */
export function encodeLaunch({ serverReference, targetUrl }: ToastTarget): string | undefined {
  return serverReference === undefined
    ? undefined
    : encodeToastLaunchArguments({ runId: currentToastRunId, serverReference, targetUrl });
}

export function createWindowsToastContent(
  target: ToastTarget,
  fields: ToastFields & Pick<WindowsToastContent, "title" | "body">,
): WindowsToastContent {
  return {
    ...fields,
    notificationId: randomUUID(),
    launch: encodeLaunch(target),
    labels: getToastLabels(),
  };
}

/** Keeps what the update does not mention, and the launch argument unless there is a new target. */
export function updateWindowsToastContent(
  content: WindowsToastContent,
  target: ToastTarget,
  fields: ToastFields,
): WindowsToastContent {
  const launch = target.targetUrl ? encodeLaunch(target) : undefined;
  return { ...content, ...omitUndefined({ ...fields, launch }) };
}
