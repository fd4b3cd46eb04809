/*
 * Builds the text of a warning about what an action would interrupt, and shows it in a message
 * box. `buildDisruptionPrompt` picks one main risk, whose texts fill the dialog, and appends
 * sentences about further risks to the detail. `confirmDisruptionPrompt` then reduces the user's
 * choice to a boolean. Without a prompt there is nothing to ask, so callers must check for
 * undefined in between.
 */
import { app, type BrowserWindow, type MessageBoxOptions } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { showMessageBoxInFront } from "../platform/messageBoxInFront.ts";
import type { MeetingDisruptionRisk } from "./disruptionRisk.ts";

const logger = createLogger("meeting-disruption-guard");

export type MeetingDisruptionAction = "quit" | "restart" | "navigate" | "close-tab" | "reload";

/** Whether a page reported unsaved work, or gave no answer. */
export type DocumentRisk = "unsavedWork" | "unverifiedWork";

export interface DisruptionPrompt {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly confirm: string;
  readonly stay: string;
}

const TEXTS = "dialog.meetingDisruption";

/**
 * "meeting" has no entry because its texts also depend on the action, which `describeRisk`
 * handles.
 */
const RISK_TEXTS = {
  "unsaved-clip": "unsavedClip",
  transcription: "transcription",
  capture: "capture",
  "screen-share": "screenShare",
  download: "download",
} as const;

function getPromptKey(action: MeetingDisruptionAction) {
  if (action === "close-tab") return "closeTab";
  return action === "quit" && process.platform === "win32" ? "exit" : action;
}

function describeRisk(
  action: MeetingDisruptionAction,
  risk: MeetingDisruptionRisk | "download",
): DisruptionPrompt {
  // For a meeting, the action selects the message, detail and confirm texts, while the title and
  // the stay button are shared: quitting on Windows reads `meeting.exit.message` but
  // `meeting.title`. For other risks both keys are equal, such as `unsavedClip`.
  const set = risk === "meeting" ? risk : RISK_TEXTS[risk];
  const wording = set === "meeting" ? (`${set}.${getPromptKey(action)}` as const) : set;
  return {
    title: t(`${TEXTS}.${set}.title`),
    message: t(`${TEXTS}.${wording}.message`),
    detail: t(`${TEXTS}.${wording}.detail`),
    confirm: t(`${TEXTS}.${wording}.confirm`),
    stay: t(`${TEXTS}.${set}.stay`),
  };
}

/**
 * The button labels come from `unsavedWork` for both risks, so `unverifiedWork` needs no labels of
 * its own.
 */
function describeDocumentRisk(action: MeetingDisruptionAction, risk: DocumentRisk): DisruptionPrompt {
  return {
    title: t(`${TEXTS}.${risk}.title`),
    message: t(`${TEXTS}.${risk}.message`),
    detail: t(`${TEXTS}.${risk}.detail`),
    confirm: t(`${TEXTS}.unsavedWork.${getPromptKey(action)}`),
    stay: t(`${TEXTS}.unsavedWork.stay`),
  };
}

/** Returns undefined if nothing is at risk. */
export function buildDisruptionPrompt(
  action: MeetingDisruptionAction,
  risk: MeetingDisruptionRisk | undefined,
  documentRisk: DocumentRisk | undefined,
  cancelsDownloads = false,
): DisruptionPrompt | undefined {
  const mainRisk = risk ?? (cancelsDownloads ? "download" : undefined);
  if (!mainRisk) return documentRisk && describeDocumentRisk(action, documentRisk);
  const prompt = describeRisk(action, mainRisk);
  // With a meeting, a running download and unverified work, the detail is the meeting's text, then
  // the download sentence, then the one about unsaved work.
  const details = [prompt.detail];
  if (cancelsDownloads && mainRisk !== "download") details.push(t(`${TEXTS}.download.additionalDetail`));
  if (documentRisk) details.push(t(`${TEXTS}.unsavedWork.additionalDetail`));
  return { ...prompt, detail: details.join(" ") };
}

/** Returns true if the user confirms. Staying is the default, and the result if the dialog fails. */
export async function confirmDisruptionPrompt(
  { confirm, stay, ...texts }: DisruptionPrompt,
  parent?: BrowserWindow,
): Promise<boolean> {
  // The order of the buttons matters: index 0 confirms, and index 1 is both the default and the
  // result of dismissing the dialog.
  const options: MessageBoxOptions = {
    type: "warning",
    ...texts,
    buttons: [confirm, stay],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  };
  try {
    // The user may have quit from the dock or the tray, with another application in front.
    if (process.platform === "darwin") app.focus({ steal: true });
    // Awaited inside the `try`, so that a rejection reaches the `catch` and counts as staying.
    return (await showMessageBoxInFront(options, parent)) === 0;
  } catch (error) {
    logger.warn("[meeting-guard] confirmation dialog failed", error);
    return false;
  }
}
