/**
 * Keys of all atoms that are synced between the main process and trusted pages. The pages' bridge scripts
 * allow atom channels for these keys only.
 */

/** Atoms that only the main process can write. */
export const MAIN_OWNED_ATOM_KEYS = [
  "appVersion",
  "clearCacheTargetWebContentsId",
  "externalMeeting",
  "externalMeetingDetectionAvailability",
  "isUpdateCheckAvailable",
  "newUpdateVersion",
  "notifierServedWorkspaces",
  "openDialog",
  "policyLockedAtomKeys",
  "screenSharingCoveredWidth",
  "screenSharingIncludeSystemAudio",
  "screenSharingSourceKind",
  "updateDownloadProgress",
  "updateOperationStatus",
] as const;

/** Persisted settings. Both the main process and trusted pages can write them. */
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

/** Settings that the overlay's dialogs may change. */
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
