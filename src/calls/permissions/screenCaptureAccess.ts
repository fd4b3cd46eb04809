/*
 * Leads the user from a denied Screen Recording permission to a granted one. A request checks the
 * status, raises the system prompt, waits, checks again and then opens the recovery dialog, whose
 * retry repeats the prompt and the check. Two closure variables link the calls: the pending
 * request, which concurrent callers share, and the stale flag, which outlives a request. The
 * module exports the functions of one shared instance.
 */
import { type BrowserWindow, systemPreferences } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { requestMacScreenCaptureAccess } from "../../platform/nativeHelpers/asWebAuthSession.ts";
import { MAC_PRIVACY_SETTINGS_URL } from "../capturePermissions.ts";
import { getAppDisplayName, showPermissionRecoveryDialog } from "./permissionRecoveryDialog.ts";

const logger = createLogger("ui/mediaPermissions");

const SCREEN_CAPTURE_SYSTEM_PROMPT_GRACE_MS = 1500;
const TEXTS = "dialog.screenRecordingPermission";

type ScreenCaptureAccessResult =
  "granted" | "permission-recovery-cancelled" | "stale-permission-recovery-cancelled";

/** True if the user has granted the Screen Recording permission, which only macOS has. */
export function getScreenRecordingStatus(): boolean {
  return process.platform !== "darwin" || systemPreferences.getMediaAccessStatus("screen") === "granted";
}

/** Obtains the Screen Recording permission on macOS. Other systems have none. */
export function createScreenCaptureAccess(askMacOs: () => unknown = requestMacScreenCaptureAccess) {
  let screenCaptureAccessInFlight: Promise<ScreenCaptureAccessResult> | undefined;
  /**
   * The user says that the app is enabled in System Settings, yet macOS denies access. That entry then
   * belongs to a copy of the app with another signature, and must be removed and added again.
   */
  let screenCaptureStaleRowConfirmed = false;

  function checkGranted(): boolean {
    const isGranted = getScreenRecordingStatus();
    // A grant shows that the entry works, so a later denial starts again with the system prompt
    // and the ordinary texts.
    if (isGranted) screenCaptureStaleRowConfirmed = false;
    return isGranted;
  }

  // Reads the flag at each call, so the texts after a retry can differ from those the dialog
  // opened with.
  function getTexts(appName: string) {
    return {
      message: t(screenCaptureStaleRowConfirmed ? `${TEXTS}.staleMessage` : `${TEXTS}.message`, { appName }),
      detail: t(screenCaptureStaleRowConfirmed ? `${TEXTS}.staleDetail` : `${TEXTS}.detail`, { appName }),
    };
  }

  async function raiseSystemPrompt(): Promise<void> {
    try {
      await askMacOs();
    } catch (error) {
      // Not passed on, because the dialog can still take the user to the settings without the
      // prompt.
      logger.warn("Screen Recording permission request failed:", error);
    }
  }

  async function requestScreenCaptureAccess(parent?: BrowserWindow): Promise<ScreenCaptureAccessResult> {
    if (checkGranted()) return "granted";
    if (!screenCaptureStaleRowConfirmed) {
      await raiseSystemPrompt();
      // The wait is not cut short by a grant: one given after 200 ms is noticed at 1500 ms.
      await sleep(SCREEN_CAPTURE_SYSTEM_PROMPT_GRACE_MS);
      if (checkGranted()) return "granted";
    }
    const appName = getAppDisplayName();
    const isGranted = await showPermissionRecoveryDialog({
      ...getTexts(appName),
      parent,
      appName,
      title: t(`${TEXTS}.title`),
      settingsUrl: `${MAC_PRIVACY_SETTINGS_URL}Privacy_ScreenCapture`,
      confirmationCheckboxLabel: t(`${TEXTS}.toggleEnabled`, { appName }),
      confirmationCheckboxChecked: screenCaptureStaleRowConfirmed,
      async onRetry(isConfirmed) {
        await raiseSystemPrompt();
        if (checkGranted()) return true;
        // With ||= a later retry without the tick does not undo the confirmation. This must come
        // before getTexts, which chooses the stale texts by the flag.
        screenCaptureStaleRowConfirmed ||= isConfirmed;
        return { granted: false, ...getTexts(appName) };
      },
    });
    if (isGranted) return "granted";
    return screenCaptureStaleRowConfirmed
      ? "stale-permission-recovery-cancelled"
      : "permission-recovery-cancelled";
  }

  /** Concurrent callers share one request, and so one dialog. */
  function ensureScreenCaptureAccessResult(parent?: BrowserWindow): Promise<ScreenCaptureAccessResult> {
    // Cleared after a failure too, so that the next call starts afresh. A caller that joins a
    // pending request has its own parent ignored, as the dialog belongs to the first caller's.
    screenCaptureAccessInFlight ??= requestScreenCaptureAccess(parent).finally(() => {
      screenCaptureAccessInFlight = undefined;
    });
    return screenCaptureAccessInFlight;
  }

  async function ensureScreenCaptureAccess(parent?: BrowserWindow): Promise<boolean> {
    return (await ensureScreenCaptureAccessResult(parent)) === "granted";
  }

  return { ensureScreenCaptureAccessResult, ensureScreenCaptureAccess };
}

export const { ensureScreenCaptureAccessResult, ensureScreenCaptureAccess } = createScreenCaptureAccess();
