import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import {
  externalMeetingMutedAppsAtom,
  isExternalMeetingAppMuted,
  isExternalMeetingDetectionEnabledAtom,
  isExternalMeetingSourceDismissed,
} from "../../state/settings/externalMeetingSettings.shared.ts";
import { desktopStore, select } from "../../store/store.shared.ts";
import { resolveCurrentWorkspaceTarget } from "../api/currentWorkspace.ts";
import {
  areWorkspaceIdentitiesEqual,
  getWorkspaceIdentityKey,
  type WorkspaceIdentity,
} from "../api/workspaceIdentity.ts";
import type { CalendarOccurrence, DetectedMeeting } from "../detection/detectedMeeting.ts";
import { supportsAppDetection } from "../detection/detectionSupport.ts";
import { type MeetingCardResult, showExternalMeetingNotification } from "../detection/meetingCard.ts";
import type { MeetingDetection } from "../detection/meetingDetection.ts";
import { isAppSpecificExternalMeetingSource, isBrowserExternalMeetingApp } from "../meetingApps.shared.ts";
import { ANSWERED_SOURCE_RETAIN_MS, type AnsweredSources } from "./answeredSources.ts";
import { externalMeetingActions } from "./meetingStateActions.ts";

const logger = createLogger("external-meeting");

/** How long to wait before another card if one could not be shown. */
const UNSHOWN_CARD_SUPPRESS_MS = 10_000;
/** Meeting services that also run in a browser. */
const WEB_HOSTABLE_CALL_PLATFORMS: ReadonlySet<string> = new Set(["Google Meet", "Zoom", "Teams", "Webex"]);

interface DetectionAdmissionOptions {
  readonly detection: MeetingDetection;
  readonly answeredSources: AnsweredSources;
  /** False while a take runs, or none may start. */
  readonly canStartTake: () => boolean;
  readonly startAcceptedDetectedMeeting: (
    meeting: DetectedMeeting,
    identity: WorkspaceIdentity,
  ) => Promise<void>;
}

/** A meeting whose card is shown. */
interface Offer {
  readonly meeting: DetectedMeeting;
  readonly workspaceIdentity: WorkspaceIdentity;
  readonly notificationAbortController: AbortController;
}

/** Runs the detectors while a take can start, and offers the meetings that they find on a card. */
export class DetectionAdmission {
  readonly #options: DetectionAdmissionOptions;
  #offer: Offer | undefined;
  #calendarWorkspaceKey: string | null = null;

  constructor(options: DetectionAdmissionOptions) {
    this.#options = options;
  }

  /** The workspace of the meeting that is being offered. */
  get offeredWorkspace(): WorkspaceIdentity | undefined {
    return this.#offer?.workspaceIdentity;
  }

  shouldRunDetector(): boolean {
    return (
      !this.#offer &&
      this.#options.canStartTake() &&
      desktopStore.get(isExternalMeetingDetectionEnabledAtom) &&
      resolveCurrentWorkspaceTarget() !== undefined
    );
  }

  /** Does nothing unless a meeting could be offered now. */
  startDetector(): void {
    if (!this.shouldRunDetector()) return;
    const { appDetector, calendarDetector } = this.#options.detection;
    this.syncCalendarWorkspaceContext(resolveCurrentWorkspaceTarget()?.identity);
    if (supportsAppDetection()) appDetector.start((meeting) => this.#report(meeting));
    calendarDetector.start((event) => this.#report(toCalendarDetectedMeeting(event)));
  }

  stopDetectors(): void {
    const { appDetector, calendarDetector } = this.#options.detection;
    appDetector.stop();
    calendarDetector.stop();
  }

  /** Also ends the helper program that watches the microphone. */
  disposeDetectors(): void {
    const { appDetector, calendarDetector } = this.#options.detection;
    appDetector.dispose();
    calendarDetector.stop();
  }

  suppressFor(milliseconds: number): void {
    const { appDetector, calendarDetector } = this.#options.detection;
    appDetector.suppressFor(milliseconds);
    calendarDetector.suppressFor(milliseconds);
  }

  pollNow(): void {
    const { appDetector, calendarDetector } = this.#options.detection;
    appDetector.pollNow();
    calendarDetector.pollNow();
  }

  /** The calendar detector remembers for each workspace what it has reported. */
  syncCalendarWorkspaceContext(identity: WorkspaceIdentity | undefined): void {
    const key = identity ? getWorkspaceIdentityKey(identity) : null;
    if (key === this.#calendarWorkspaceKey) return;
    this.#calendarWorkspaceKey = key;
    this.#options.detection.calendarDetector.setContext(key);
  }

  /** Takes the card back. Its meeting can be offered again later. */
  dismissPendingNotification(): void {
    const offer = this.#withdraw();
    if (!offer) return;
    this.#forget(offer.meeting, offer.workspaceIdentity);
    externalMeetingActions.ended();
  }

  /**
   * Takes the card back, because the user starts a take in this workspace by hand. Returns what the card says about
   * the meeting. A calendar entry, and all that comes from one, is of no use in another workspace.
   */
  takePendingCardFor(identity: WorkspaceIdentity): DetectedMeeting | undefined {
    const offer = this.#withdraw();
    if (!offer) return undefined;
    const { meeting, workspaceIdentity } = offer;
    if (areWorkspaceIdentitiesEqual(identity, workspaceIdentity)) return meeting;
    if (meeting.source === "calendar") return undefined;
    const { platform, processName, processIdentity } = meeting;
    return { platform, processName, processIdentity };
  }

  #withdraw(): Offer | undefined {
    const offer = this.#offer;
    this.#offer = undefined;
    offer?.notificationAbortController.abort();
    return offer;
  }

  #report(detected: DetectedMeeting): void {
    this.#onMeetingDetected(detected).catch((error) => logger.error("onMeetingDetected error:", error));
  }

  async #onMeetingDetected(detected: DetectedMeeting): Promise<void> {
    logger.info("Meeting activity detected");
    const workspaceIdentity = this.#admitDetectedMeeting(detected);
    if (!workspaceIdentity) {
      this.#releaseCalendarEvent(detected, this.#calendarWorkspaceKey);
      return;
    }
    const meeting = this.#withCurrentCalendarEvent(detected);
    const offer = { meeting, workspaceIdentity, notificationAbortController: new AbortController() };
    this.#offer = offer;
    externalMeetingActions.detected(meeting.platform, meeting.processName);
    this.stopDetectors();
    const answer = await showDetectionNotification(offer);
    if (this.#offer !== offer) return;
    this.#offer = undefined;

    if (answer === "accepted") {
      await this.#options.startAcceptedDetectedMeeting(meeting, workspaceIdentity);
      return;
    }
    externalMeetingActions.ended();
    if (answer === "unavailable") {
      this.#forget(meeting, workspaceIdentity);
      this.suppressFor(UNSHOWN_CARD_SUPPRESS_MS);
    } else {
      this.#recordAnswer(answer, meeting, workspaceIdentity);
    }
    this.startDetector();
  }

  /** Returns the workspace to offer the meeting in, or undefined if it must not be offered. */
  #admitDetectedMeeting(meeting: DetectedMeeting): WorkspaceIdentity | undefined {
    const refuse = (reason: string) => {
      logger.debug(`Ignoring detection — ${reason}`);
      return undefined;
    };
    if (this.#offer || !this.#options.canStartTake()) return refuse("a meeting is offered or transcribed");
    if (!desktopStore.get(isExternalMeetingDetectionEnabledAtom)) {
      return refuse("auto-detected meetings disabled");
    }
    if (this.#isDetectedSourceSuppressed(meeting)) return refuse("muted or already dismissed");
    const target = resolveCurrentWorkspaceTarget();
    if (!target) return refuse("no Zorbel workspace is available");
    return target.identity;
  }

  /** True if the user has muted the application, or has already dismissed this use of the microphone. */
  #isDetectedSourceSuppressed({ processName, processIdentity }: DetectedMeeting): boolean {
    const mutedApps = desktopStore.get(externalMeetingMutedAppsAtom);
    if (
      isAppSpecificExternalMeetingSource(processName) &&
      isExternalMeetingAppMuted(mutedApps, processName)
    ) {
      return true;
    }
    if (!processIdentity) return false;
    const { appDetector } = this.#options.detection;
    const { key, sessionStartedAt } = appDetector.describeSource(processIdentity);
    if (!isExternalMeetingSourceDismissed(key, sessionStartedAt)) return false;
    appDetector.retainSource(processIdentity, ANSWERED_SOURCE_RETAIN_MS);
    return true;
  }

  /** Adds the calendar's title, if the calendar has a meeting now that the application may be used for. */
  #withCurrentCalendarEvent(meeting: DetectedMeeting): DetectedMeeting {
    if (meeting.source === "calendar" || meeting.title) return meeting;
    const { calendarDetector } = this.#options.detection;
    const event = isBrowserExternalMeetingApp(meeting.platform)
      ? calendarDetector.getOnlyCurrentEvent(WEB_HOSTABLE_CALL_PLATFORMS)
      : calendarDetector.getCurrentEvent(meeting.platform);
    if (!event) return meeting;
    calendarDetector.markEventNotified(event.id);
    const { id: calendarEventId, title, zorbelMeetingHash } = event;
    return { ...meeting, title, calendarEventId, zorbelMeetingHash };
  }

  #recordAnswer(answer: MeetingCardResult, meeting: DetectedMeeting, identity: WorkspaceIdentity): void {
    const { answeredSources } = this.#options;
    if (answer === "remind-later") {
      answeredSources.scheduleRemindLater(meeting, identity);
    } else if (meeting.source === "calendar") {
      if (answer === "not-for-this-meeting") answeredSources.markMeetingSourceAnswered(meeting);
    } else {
      answeredSources.markMeetingSourceAnswered(meeting);
      if (answer !== "expired") answeredSources.rememberDismissedSource(meeting);
    }
  }

  /** Lets the detectors report the meeting again, since nobody has answered. */
  #forget(meeting: DetectedMeeting, identity: WorkspaceIdentity): void {
    this.#options.detection.appDetector.forgetSource(meeting.processIdentity);
    this.#releaseCalendarEvent(meeting, getWorkspaceIdentityKey(identity));
  }

  #releaseCalendarEvent({ calendarEventId }: DetectedMeeting, workspaceKey: string | null): void {
    if (calendarEventId) this.#options.detection.calendarDetector.forgetEvent(calendarEventId, workspaceKey);
  }
}

function toCalendarDetectedMeeting(event: CalendarOccurrence): DetectedMeeting {
  const { id, title, platform = "", zorbelMeetingHash } = event;
  return {
    platform,
    processName: "calendar",
    source: "calendar",
    title,
    calendarEventId: id,
    zorbelMeetingHash,
  };
}

async function showDetectionNotification({
  meeting,
  workspaceIdentity,
  notificationAbortController,
}: Offer): Promise<MeetingCardResult> {
  try {
    const workspaceName = getCardWorkspaceName(workspaceIdentity);
    return await showExternalMeetingNotification(meeting, notificationAbortController.signal, workspaceName);
  } catch (error) {
    logger.error("Failed to show external meeting notification:", errorLogFields(error));
    return "unavailable";
  }
}

/** Undefined if the user has only one workspace, so that the card need not name it. */
function getCardWorkspaceName(identity: WorkspaceIdentity): string | undefined {
  const shown = select(({ palvix }) =>
    palvix.workspaces.filter(({ serverId }) => !palvix.hiddenWorkspaceIds.includes(serverId)),
  );
  const target = shown.length > 1 ? resolveCurrentWorkspaceTarget(identity) : undefined;
  return target?.workspace.workspaceName.trim() || undefined;
}
