/*
 * Lets the user change how external meetings are detected. Values are read from atoms and each
 * toggle calls its setter at once, so there is no draft and closing has nothing to save. The
 * detection setting governs the rest: while it is off, the other toggles are disabled but still
 * show their stored values. Where app detection is not supported, the first toggle gets calendar
 * wording and the app list is left out.
 */
import { useId } from "react";
import { getMeetingAppsOfPlatform } from "../../external-meeting/meetingApps.shared.ts";
import { t } from "../../i18n/translate.shared.ts";
import { supportsExternalMeetingAppDetection } from "../../platform/meetingSupport.shared.ts";
import { externalMeetingDetectionAvailabilityAtom } from "../../state/live/meetingState.shared.ts";
import {
  addExternalMeetingMutedApp,
  externalMeetingMutedAppsAtom,
  isCalendarReminderLinkOnlyAtom,
  isExternalMeetingAppMuted,
  isExternalMeetingDetectionEnabledAtom,
  isExternalMeetingUnknownAppDetectionEnabledAtom,
  removeExternalMeetingMutedApp,
  setIsCalendarReminderLinkOnly,
  setIsExternalMeetingDetectionEnabled,
  setIsExternalMeetingUnknownAppDetectionEnabled,
} from "../../state/settings/externalMeetingSettings.shared.ts";
import { policyLockedAtomKeysAtom } from "../../store/atomSync.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { DialogClose, DialogFooter, OverlayDialog } from "./OverlayDialog.tsx";
import { SettingsToggleRow } from "./SettingsToggleRow.tsx";

export function ExternalMeetingSettingsDialog() {
  const { platform, mas, env } = desktopProcess;
  // The version is read from the environment that the overlay's bridge passes in. The result picks
  // the first toggle's texts and decides whether the app controls exist at all; the unknown-apps
  // toggle also needs macOS.
  const detectsApps = supportsExternalMeetingAppDetection(platform, mas, env.ZORBEL_SYSTEM_VERSION ?? "");
  const isDetectionEnabled = useAtomValue(isExternalMeetingDetectionEnabledAtom);
  const isLinkOnly = useAtomValue(isCalendarReminderLinkOnlyAtom);
  const isUnknownAppDetectionEnabled = useAtomValue(isExternalMeetingUnknownAppDetectionEnabledAtom);
  // Used only for the notice, whose paragraph stays mounted while `data-shown` changes. That is
  // true only if detection is switched on and yet unavailable.
  const availability = useAtomValue(externalMeetingDetectionAvailabilityAtom);
  // Names are compared as plain strings, so those used below must match the locked keys exactly.
  const lockedSettings = useAtomValue(policyLockedAtomKeysAtom);

  return (
    <OverlayDialog
      dialog="external-meeting-settings"
      title={t("dialog.externalMeetingSettings.title")}
      description={t("dialog.externalMeetingSettings.description")}
    >
      <p className="notice" role="status" data-shown={isDetectionEnabled && availability === "unavailable"}>
        {t("dialog.externalMeetingSettings.detectionUnavailable")}
      </p>
      <div className="settings">
        <SettingsToggleRow
          label={t(`dialog.externalMeetingSettings.${detectsApps ? "toggleLabel" : "calendarToggleLabel"}`)}
          hint={t(`dialog.externalMeetingSettings.${detectsApps ? "toggleHint" : "calendarToggleHint"}`)}
          isSelected={isDetectionEnabled}
          isDisabled={lockedSettings.includes("isExternalMeetingDetectionEnabled")}
          onChange={setIsExternalMeetingDetectionEnabled}
        />
        <SettingsToggleRow
          label={t("dialog.externalMeetingSettings.linkOnlyLabel")}
          hint={t("dialog.externalMeetingSettings.linkOnlyHint")}
          isSelected={isLinkOnly}
          isDisabled={!isDetectionEnabled || lockedSettings.includes("isCalendarReminderLinkOnly")}
          onChange={setIsCalendarReminderLinkOnly}
        />
        {detectsApps && platform === "darwin" && (
          <SettingsToggleRow
            label={t("dialog.externalMeetingSettings.unknownAppsLabel")}
            hint={t("dialog.externalMeetingSettings.unknownAppsHint")}
            isSelected={isUnknownAppDetectionEnabled}
            isDisabled={
              !isDetectionEnabled || lockedSettings.includes("isExternalMeetingUnknownAppDetectionEnabled")
            }
            onChange={setIsExternalMeetingUnknownAppDetectionEnabled}
          />
        )}
      </div>
      {detectsApps && <MeetingApps platform={platform} isDisabled={!isDetectionEnabled} />}
      <DialogFooter>
        <DialogClose variant="secondary">{t("dialog.externalMeetingSettings.close")}</DialogClose>
      </DialogFooter>
    </OverlayDialog>
  );
}

interface MeetingAppsProps {
  readonly platform: string;
  readonly isDisabled: boolean;
}

/**
 * Gives each app a toggle that is on while the app is not muted. The stored list holds the
 * opposite, so switching a toggle off adds the app and switching it on removes it.
 */
function MeetingApps({ platform, isDisabled }: MeetingAppsProps) {
  const mutedApps = useAtomValue(externalMeetingMutedAppsAtom);
  // Known apps come first. With Alpha and Beta known and Beta and Gamma muted, the rows are Alpha,
  // Beta, Gamma; without the filter below, Beta would appear twice under the same key.
  const knownApps = getMeetingAppsOfPlatform(platform);
  // Also list apps that were muted on another OS or under an old name, so that they can be unmuted.
  const otherMutedApps = mutedApps.filter((app) => !knownApps.includes(app));
  // Links the section to its heading, which gives it an accessible name.
  const heading = useId();
  return (
    <section aria-labelledby={heading}>
      <h3 id={heading}>{t("dialog.externalMeetingSettings.appsLabel")}</h3>
      <p className="quiet">{t("dialog.externalMeetingSettings.appsDescription")}</p>
      <div className="apps">
        {[...knownApps, ...otherMutedApps].map((app) => (
          <SettingsToggleRow
            key={app}
            label={app}
            isSelected={!isExternalMeetingAppMuted(mutedApps, app)}
            isDisabled={isDisabled}
            onChange={(isWanted) =>
              isWanted ? removeExternalMeetingMutedApp(app) : addExternalMeetingMutedApp(app)
            }
          />
        ))}
      </div>
    </section>
  );
}
