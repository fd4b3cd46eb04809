/**
 * Every value that is mirrored between the main process and the trusted pages, beside the reducers' state.
 * The pages' bridge scripts let exactly these through.
 */

/** Only the main process writes them. */
export const MAIN_OWNED_ATOM_KEYS = [
  "appVersion",
  "clearCacheTargetWebContentsId",
  "externalMeeting",
  "externalMeetingDetectionAvailability",
  "isUpdateCheckAvailable",
  "newUpdateVersion",
  "notifierServedWorkspaces",
  "openDialog",
  "screenSharingIncludeSystemAudio",
  "screenSharingSourceKind",
  "updateDownloadProgress",
  "updateOperationStatus",
] as const;

/** Settings: saved, and written by the main process and by the trusted pages alike. */
export const PERSISTED_ATOM_KEYS = [
  "capturePillPositions",
  "currentView",
  "doCheckForUpdatesOnStartup",
  "externalMeetingDismissedSources",
  "externalMeetingMicDevice",
  "externalMeetingMutedApps",
  "externalProtocols",
  "hasArm64BuildOfferShown",
  "hasHideOnTrayNotificationShown",
  "isComputerControlEnabled",
  "isDeveloperModeEnabled",
  "isEachUpdatesSettingConfigurable",
  "isCalendarReminderLinkOnly",
  "isExternalMeetingDetectionEnabled",
  "isExternalMeetingUnknownAppDetectionEnabled",
  "isFlashFrameEnabled",
  "isLaunchAtLoginEnabled",
  "isMenuBarEnabled",
  "isMinimizeOnCloseEnabled",
  "isReportEnabled",
  "isShowWindowOnUnreadChangedEnabled",
  "isSideBarEnabled",
  "isTransparentWindowEnabled",
  "isTrayIconEnabled",
  "isUpdatingEnabled",
  "lastSelectedServerUrl",
  "rootWindowState",
  "skippedUpdateVersion",
  "stagedUpdateVersion",
  "updateChannel",
  "updateReminderDeadline",
  "updateReminderNextAttemptAt",
  "workspaceLifecycle",
  "workspaceLifecycleExplicit",
  "workspaceZoomLevels",
] as const;

/** What the overlay's dialogs may change. */
export const OVERLAY_WRITABLE_ATOM_KEYS = [
  "externalMeetingMutedApps",
  "isCalendarReminderLinkOnly",
  "isExternalMeetingDetectionEnabled",
  "isExternalMeetingUnknownAppDetectionEnabled",
] as const satisfies readonly PersistedAtomKey[];

export const REDUCER_SLICE_KEYS = ["palvix", "servers"] as const;

/** The fields of the saved state. */
export const PERSISTED_STATE_KEYS = [...PERSISTED_ATOM_KEYS, ...REDUCER_SLICE_KEYS] as const;

export type MainOwnedAtomKey = (typeof MAIN_OWNED_ATOM_KEYS)[number];
export type PersistedAtomKey = (typeof PERSISTED_ATOM_KEYS)[number];
