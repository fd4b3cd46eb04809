/*
 * Shows the native card that offers to transcribe a detected meeting, and turns whatever ends the
 * offer into one result. The card's own outcomes, its menu items and the abort signal all settle
 * the same promise, so the first of them decides and later ones change nothing. The texts depend
 * on whether the meeting comes from the calendar or from an application that uses the microphone.
 * A menu item first carries out its own effect, such as muting the application, and then answers
 * for the card.
 */
import type { MenuItemConstructorOptions } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isCardExpiry } from "../../notifications/cards/cardExpiry.ts";
import { showNativeCard } from "../../notifications/cards/nativeCards.ts";
import { toLiteralMenuLabel } from "../../platform/menuLabels.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import {
  addExternalMeetingMutedApp,
  externalMeetingMutedAppsAtom,
  isExternalMeetingAppMuted,
  isExternalMeetingDetectionEnabledAtom,
  removeExternalMeetingMutedApp,
  setIsExternalMeetingDetectionEnabled,
} from "../../state/settings/externalMeetingSettings.shared.ts";
import { EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED } from "../../store/actions.shared.ts";
import { isAtomPolicyLocked } from "../../store/atomSync.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import {
  isAppSpecificExternalMeetingSource,
  isBrowserExternalMeetingApp,
  isKnownExternalMeetingApp,
} from "../meetingApps.shared.ts";
import type { DetectedMeeting } from "./detectedMeeting.ts";
import { supportsAppDetection } from "./detectionSupport.ts";

const logger = createLogger("external-meeting/notification");

const APP_NUDGE_LIFETIME_MS = 3 * MS_PER_MINUTE;
const CALENDAR_NUDGE_LIFETIME_MS = 2 * MS_PER_MINUTE;

export type MeetingCardResult =
  | "accepted"
  /** "Not now", the close button, or a menu item that only changes something. */
  | "declined"
  | "expired"
  | "remind-later"
  | "not-for-this-meeting"
  /** The card could not be shown, or the application is shutting down. Nobody has answered. */
  | "unavailable";

/**
 * Offers to transcribe a meeting. Aborting the signal takes the offer back, as "unavailable". Rejects if the card
 * cannot be shown.
 */
export async function showExternalMeetingNotification(
  meeting: DetectedMeeting,
  withdrawn: AbortSignal,
  workspaceName: string | undefined,
): Promise<MeetingCardResult> {
  // An abort listener is not called for a signal that was aborted earlier, so this check has to
  // come before the card is shown.
  if (isTerminalActionActive() || withdrawn.aborted) return "unavailable";
  const lifetime = meeting.source === "calendar" ? CALENDAR_NUDGE_LIFETIME_MS : APP_NUDGE_LIFETIME_MS;
  // The same instant goes to the card and to isCardExpiry, so both judge the end of the offer by
  // one deadline.
  const expiresAt = Date.now() + lifetime;
  // Only the first call of resolve counts. If closing the card below reports another outcome, that
  // comes too late to change the answer.
  const { promise, resolve } = Promise.withResolvers<MeetingCardResult>();
  const card = showNativeCard({
    kind: "meeting",
    ...buildCopy(meeting, workspaceName),
    primaryLabel: t("externalMeetingNotification.transcribe"),
    secondaryLabel: t("externalMeetingNotification.notNow"),
    expiresAt,
    // Hands over resolve itself, so a menu item settles the promise without going through
    // onAction.
    buildMenu: () => buildCardMenu(meeting, resolve),
    onAction(outcome) {
      // Shutdown is tested before the outcome, so even a press on the primary button is then
      // "unavailable" and starts no transcription. Outcomes other than these are split by
      // isCardExpiry into "expired" and "declined".
      if (outcome === "unavailable" || isTerminalActionActive()) resolve("unavailable");
      else if (outcome === "primary") resolve("accepted");
      else resolve(isCardExpiry(outcome, expiresAt) ? "expired" : "declined");
    },
  });
  const withdraw = () => resolve("unavailable");
  withdrawn.addEventListener("abort", withdraw);
  const answer = await promise;
  // The signal belongs to the caller and may outlive this card, so the listener must not stay on
  // it.
  withdrawn.removeEventListener("abort", withdraw);
  // A menu item or the signal has answered for the card.
  card.close();
  return answer;
}

/**
 * Adds the workspace to the subtitle. A missing or empty workspace name leaves the subtitle as it
 * is.
 */
function buildCopy(meeting: DetectedMeeting, workspaceName: string | undefined) {
  const { title, subtitle } = buildMeetingCopy(meeting);
  return {
    title,
    subtitle: workspaceName
      ? t("externalMeetingNotification.subtitleWithWorkspace", { subtitle, workspaceName })
      : subtitle,
  };
}

/**
 * The order of the cases matters: the calendar wins over a title, and a title wins over the kind
 * of application. The last case covers browsers and applications not known for meetings.
 */
function buildMeetingCopy({ source, title, platform, processName }: DetectedMeeting) {
  // A calendar title of blanks only, such as "  ", trims to an empty string and gets the generic
  // title instead.
  if (source === "calendar") {
    return {
      title: title?.trim() || t("externalMeetingNotification.titleMeetingStarting"),
      subtitle: platform
        ? t("externalMeetingNotification.subtitleCalendarStarting", { platform })
        : t("externalMeetingNotification.subtitleCalendarStartingNoPlatform"),
    };
  }
  if (title) {
    return {
      title,
      subtitle: t("externalMeetingNotification.subtitleAppInCalendar", { appName: processName }),
    };
  }
  // Browsers are left out because their use of the microphone does not prove a meeting. They get
  // the more careful text about the microphone below.
  if (isKnownExternalMeetingApp(processName) && !isBrowserExternalMeetingApp(processName)) {
    return {
      title: t("externalMeetingNotification.titleMeetingDetected"),
      subtitle: t("externalMeetingNotification.subtitleApp", { appName: processName }),
    };
  }
  // For a meeting built by detectedMeetingFromProcess both names are equal, so the choice matters
  // only for meetings put together in another way.
  const appName = isAppSpecificExternalMeetingSource(processName) ? processName : platform;
  return {
    title: t("externalMeetingNotification.titleMicInUse", { appName }),
    subtitle: t("externalMeetingNotification.subtitleUnknownApp"),
  };
}

/** Built when the menu opens. Every item closes the card. */
function buildCardMenu(
  { source, processName }: DetectedMeeting,
  answer: (answer: MeetingCardResult) => void,
): MenuItemConstructorOptions[] {
  // The effect runs before the answer, but is not awaited: the card can close while the window is
  // still being revealed. Items that give no result of their own count as "declined".
  const item = (label: string, run: () => void, given: MeetingCardResult = "declined") => ({
    label,
    click() {
      run();
      answer(given);
    },
  });
  const doNothing = () => {};
  const items: MenuItemConstructorOptions[] = [
    item(t("externalMeetingNotification.menu.openZorbel"), openZorbel),
    item(t("externalMeetingNotification.menu.remindLater"), doNothing, "remind-later"),
  ];
  if (source === "calendar") {
    items.push(
      item(t("externalMeetingNotification.menu.notForThisMeeting"), doNothing, "not-for-this-meeting"),
    );
  }
  if (isAppSpecificExternalMeetingSource(processName)) {
    // Read when the menu is built, so the label and the action of the item fit each other.
    const isMuted = isExternalMeetingAppMuted(desktopStore.get(externalMeetingMutedAppsAtom), processName);
    // Only the label takes the converted name. The muted list is always changed with the plain
    // process name.
    const appName = toLiteralMenuLabel(processName);
    items.push(
      isMuted
        ? item(t("externalMeetingNotification.menu.unmuteApp", { appName }), () =>
            removeExternalMeetingMutedApp(processName),
          )
        : item(t("externalMeetingNotification.menu.muteApp", { appName }), () =>
            addExternalMeetingMutedApp(processName),
          ),
    );
  }
  // The click sets the opposite of this value, which is what the label promised, even if the
  // setting changes while the menu is open.
  const isEnabled = desktopStore.get(isExternalMeetingDetectionEnabledAtom);
  // The toggle stays in the menu when a policy locks the setting, but cannot be clicked.
  return [
    ...items,
    { type: "separator" },
    {
      ...item(getDetectionToggleLabel(isEnabled), () => setIsExternalMeetingDetectionEnabled(!isEnabled)),
      enabled: !isAtomPolicyLocked("isExternalMeetingDetectionEnabled"),
    },
    item(t("externalMeetingNotification.menu.changeSettings"), openTranscribeSettings),
  ];
}

/**
 * Both pairs of labels belong to the same setting. Where applications cannot be detected, the text
 * speaks of calendar reminders instead.
 */
function getDetectionToggleLabel(isEnabled: boolean): string {
  if (supportsAppDetection()) {
    return t(
      isEnabled
        ? "externalMeetingNotification.menu.disableDetection"
        : "externalMeetingNotification.menu.enableDetection",
    );
  }
  return t(
    isEnabled
      ? "externalMeetingNotification.menu.disableCalendarReminders"
      : "externalMeetingNotification.menu.enableCalendarReminders",
  );
}

function openZorbel(): void {
  if (isTerminalActionActive()) return;
  revealRootWindowForUserActivation().catch((error) =>
    logger.warn("Failed to reveal Zorbel from the meeting card", error),
  );
}

/**
 * Handles its own failures, because the menu item that calls it drops the returned promise.
 */
async function openTranscribeSettings(): Promise<void> {
  if (isTerminalActionActive()) return;
  try {
    await revealRootWindowForUserActivation();
    // Shutdown may have begun while the window was being revealed, so it is checked again before
    // the dialog is opened.
    if (!isTerminalActionActive()) dispatch({ type: EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED });
  } catch (error) {
    logger.warn("Failed to open transcribe settings", error);
  }
}
