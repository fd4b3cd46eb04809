/*
 * Builds the app's message boxes from translated texts and turns the user's answer into a plain
 * value for the caller. Yes or no questions go through `showConfirmation` and resolve to a
 * boolean, notices go through `showNotice` and resolve without a value, and questions with a
 * richer result call `showDialog` and map its answer here. In each question button 0 is the one
 * that goes ahead and `cancelId` is 1, so the order of `buttons` carries meaning and must change
 * together with the ids. Nothing is remembered between calls, so acting on the answer is up to the
 * caller.
 */
import { app, type BrowserWindow } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { getKillSwitchLabel } from "../platform/computerControlSupport.shared.ts";
import { showConfirmation, showDialog, showNotice } from "./showDialog.ts";

/**
 * Cancel is both the default and the dismissal button, so pressing Enter or Escape by reflex keeps
 * the data. Only a deliberate choice of button 0 confirms the reset.
 */
export function askForAppDataReset(parent?: BrowserWindow): Promise<boolean> {
  return showConfirmation({
    parent,
    revealsParent: true,
    type: "question",
    title: t("dialog.resetAppData.title"),
    message: t("dialog.resetAppData.message"),
    buttons: [t("dialog.resetAppData.yes"), t("dialog.resetAppData.cancel")],
    defaultId: 1,
    cancelId: 1,
  });
}

/**
 * Restarting now is the default here, unlike in the questions about resetting or signing out,
 * while dismissing the box means later.
 */
export function askForErrorReportingRestart(parent?: BrowserWindow): Promise<boolean> {
  return showConfirmation({
    parent,
    revealsParent: true,
    type: "question",
    title: t("dialog.errorReportingRestart.title"),
    message: t("dialog.errorReportingRestart.message"),
    detail: t("dialog.errorReportingRestart.detail"),
    buttons: [t("dialog.errorReportingRestart.restartNow"), t("dialog.errorReportingRestart.later")],
    defaultId: 0,
    cancelId: 1,
  });
}

export function askForManualRestart(isCommandLost: boolean): Promise<void> {
  // Only builds outside the Mac App Store use this choice. With `process.mas` set, the key is
  // `dialog.manualRestart.detailMas` whatever `isCommandLost` says; otherwise true gives
  // `dialog.manualRestart.detailCommandLost`.
  const detail = isCommandLost ? "detailCommandLost" : "detail";
  return showNotice({
    revealsParent: true,
    title: t("dialog.manualRestart.title"),
    message: t("dialog.manualRestart.message"),
    detail: t(`dialog.manualRestart.${process.mas ? "detailMas" : detail}`),
  });
}

/**
 * Defaults to cancel, because one confirmation covers all accounts.
 */
export function askToSignOutAllAccounts(parent?: BrowserWindow): Promise<boolean> {
  return showConfirmation({
    parent,
    revealsParent: true,
    type: "warning",
    title: t("dialog.signOutAll.title"),
    message: t("dialog.signOutAll.message"),
    detail: t("dialog.signOutAll.detail"),
    buttons: [t("dialog.signOutAll.confirm"), t("dialog.signOutAll.cancel")],
    defaultId: 1,
    cancelId: 1,
  });
}

/**
 * The email goes into the message, so that a user with several accounts sees which one is meant.
 * Cancel is the default.
 */
export function askToDisconnectAccount(email: string, parent?: BrowserWindow): Promise<boolean> {
  return showConfirmation({
    parent,
    revealsParent: true,
    type: "warning",
    title: t("dialog.disconnectAccount.title"),
    message: t("dialog.disconnectAccount.message", { email }),
    detail: t("dialog.disconnectAccount.detail"),
    buttons: [t("dialog.disconnectAccount.confirm"), t("dialog.disconnectAccount.cancel")],
    defaultId: 1,
    cancelId: 1,
  });
}

/**
 * Windows has a detail text of its own, and the other platforms share one. Dismissing the box
 * counts as later, so the returned boolean can't tell the two apart.
 */
export function askUpdateInstall(version: string, parent?: BrowserWindow): Promise<boolean> {
  return showConfirmation({
    parent,
    revealsParent: true,
    type: "info",
    title: t("dialog.updateReady.title"),
    message: t("dialog.updateReady.message", { version }),
    detail: t(
      process.platform === "win32" ? "dialog.updateReady.detailWindows" : "dialog.updateReady.detail",
    ),
    buttons: [t("dialog.updateReady.restartNow"), t("dialog.updateReady.later")],
    defaultId: 0,
    cancelId: 1,
  });
}

/**
 * The members stand in button order, which `askToRecoverClipTakes` relies on when it turns a
 * button index into a choice.
 */
export type ClipRecoveryChoice = "recover" | "later" | "discard";

/**
 * `count` goes to both the message and the detail, so each translation can adapt its wording to
 * the number of takes.
 */
export async function askToRecoverClipTakes(count: number): Promise<ClipRecoveryChoice | null> {
  const answer = await showDialog({
    type: "question",
    title: t("dialog.clipRecovery.title"),
    message: t("dialog.clipRecovery.message", { count }),
    detail: t("dialog.clipRecovery.detail", { count }),
    buttons: [
      t("dialog.clipRecovery.recover"),
      t("dialog.clipRecovery.later"),
      t("dialog.clipRecovery.discard"),
    ],
    defaultId: 0,
    cancelId: 1,
  });
  // Null means that there was no answer at all, which callers can tell from a user who chose
  // "later".
  if (!answer) return null;
  // The tuple must list the choices in the order of `buttons`: response 0 gives "recover" and 2
  // gives "discard". An index outside the tuple falls back to "later", which neither recovers nor
  // discards anything.
  return (["recover", "later", "discard"] as const)[answer.response] ?? "later";
}

/** Resolves to null if the dialog was not shown, so that the offer can be repeated in a later run. */
export async function askToDownloadArm64Build(): Promise<boolean | null> {
  const answer = await showDialog({
    type: "info",
    title: t("dialog.arm64Build.title"),
    message: t("dialog.arm64Build.message"),
    detail: t("dialog.arm64Build.detail"),
    buttons: [t("dialog.arm64Build.download"), t("dialog.arm64Build.notNow")],
    defaultId: 0,
    cancelId: 1,
  });
  // Response 0 gives true and response 1, also used for a dismissal, gives false. Since null is
  // falsy too, a caller that treats a refusal differently must compare with false.
  return answer ? answer.response === 0 : null;
}

export function warnAboutSignOutFailure(parent?: BrowserWindow): Promise<void> {
  return showNotice({
    parent,
    type: "error",
    title: t("dialog.signOutFailed.title"),
    message: t("dialog.signOutFailed.message"),
  });
}

/**
 * The detail names the user data folder, so that the user knows which location to check.
 */
export function warnAboutPersistFailures(): Promise<void> {
  return showNotice({
    type: "warning",
    title: t("dialog.savedDataWriteFailed.title"),
    message: t("dialog.savedDataWriteFailed.message"),
    detail: t("dialog.savedDataWriteFailed.detail", { path: app.getPath("userData") }),
  });
}

export function warnAboutInterruptedSignIn(): Promise<void> {
  return showNotice({ type: "warning", message: t("login.error.signInInterrupted") });
}

/**
 * `reason` is the last part of the translation key, so a new reason also needs a text under
 * `dialog.remoteSignOutIncomplete`.
 */
export function warnAboutIncompleteRemoteSignOut(
  reason: "pending" | "credential-rejected",
  parent?: BrowserWindow,
): Promise<void> {
  return showNotice({
    parent,
    type: "warning",
    title: t("dialog.remoteSignOutIncomplete.title"),
    message: t(`dialog.remoteSignOutIncomplete.${reason}`),
  });
}

/** `title` and `message` are shown as given, without translation. */
export function warnAboutChromeBarFailure(
  parent: BrowserWindow | undefined,
  title: string,
  message: string,
): Promise<void> {
  return showNotice({ parent, type: "error", title, message });
}

export function notifyUpToDate(parent?: BrowserWindow): Promise<void> {
  return showNotice({
    parent,
    type: "info",
    title: t("dialog.upToDate.title"),
    message: t("dialog.upToDate.message"),
  });
}

/**
 * An empty `detail` is passed on as undefined, the same as a missing one.
 */
export function warnAboutUpdateCheckError(detail: string | undefined, parent?: BrowserWindow): Promise<void> {
  return showNotice({
    parent,
    type: "error",
    title: t("dialog.updateCheckError.title"),
    message: t("dialog.updateCheckError.message"),
    detail: detail || undefined,
  });
}

export function warnAboutUpdateDownloadError(
  detail: string | undefined,
  parent?: BrowserWindow,
): Promise<void> {
  return showNotice({
    parent,
    type: "error",
    title: t("dialog.updateDownloadError.title"),
    message: t("dialog.updateDownloadError.message"),
    detail: detail || undefined,
  });
}

/**
 * Shows only the host, not the whole address. Unlike in most questions here, `parent` is required.
 */
export function askToOpenOutsideLink(host: string, parent: BrowserWindow): Promise<boolean> {
  return showConfirmation({
    parent,
    type: "question",
    message: t("dialog.openExternalNavigation.message", { host }),
    detail: t("dialog.openExternalNavigation.detail"),
    buttons: [t("dialog.openExternalNavigation.open"), t("dialog.openExternalNavigation.cancel")],
    defaultId: 0,
    cancelId: 1,
  });
}

/**
 * The two answers are independent: `allowed` false with `dontAskAgain` true is a denial to
 * remember.
 */
export interface ProtocolDecision {
  readonly allowed: boolean;
  readonly dontAskAgain: boolean;
}

/**
 * Refusing is the default. The message names the scheme with its colon, such as `mailto:`, and the
 * detail shows the full address. Without `canRemember` the checkbox gets no label. If there is no
 * answer, both fields of the result are false, so nothing is opened and no decision is remembered.
 */
export async function askForOpeningExternalProtocol(
  url: URL,
  canRemember: boolean,
  parent?: BrowserWindow,
): Promise<ProtocolDecision> {
  const answer = await showDialog({
    parent,
    revealsParent: true,
    type: "warning",
    title: t("dialog.openingExternalProtocol.title"),
    message: t("dialog.openingExternalProtocol.message", { protocol: url.protocol }),
    detail: t("dialog.openingExternalProtocol.detail", { url: url.href }),
    checkboxLabel: canRemember ? t("dialog.openingExternalProtocol.dontAskAgain") : undefined,
    checkboxChecked: false,
    buttons: [t("dialog.openingExternalProtocol.yes"), t("dialog.openingExternalProtocol.no")],
    defaultId: 1,
    cancelId: 1,
  });
  // Dismissing the dialog with the checkbox ticked counts as a remembered denial.
  return { allowed: answer?.response === 0, dontAskAgain: answer?.checkboxChecked ?? false };
}

/**
 * The returned boolean says whether to open the settings; it doesn't tell whether the permission
 * was granted.
 */
export function askForMediaPermissionSettings(
  device: "microphone" | "camera",
  parent?: BrowserWindow,
  restricted = false,
): Promise<boolean> {
  const permissionType = t(`dialog.mediaPermission.${device}`);
  // The order matters: a restricted device gets its own text on every platform, before the Windows
  // case is considered. Only the last text takes the names of the permission and the app.
  const getDetail = () => {
    if (restricted) return t("dialog.mediaPermission.restricted");
    if (process.platform === "win32") return t("dialog.mediaPermission.detailWindows");
    return t("dialog.mediaPermission.detail", { permissionType, appName: app.getName() });
  };
  return showConfirmation({
    parent,
    revealsParent: true,
    type: "warning",
    title: t("dialog.mediaPermission.title"),
    message: t("dialog.mediaPermission.message", { permissionType }),
    detail: getDetail(),
    buttons: [t("dialog.mediaPermission.openSettings"), t("dialog.mediaPermission.cancel")],
    defaultId: 0,
    cancelId: 1,
  });
}

export function notifyUpdateStillChecking(): Promise<void> {
  return showNotice({
    type: "info",
    title: t("dialog.updateCheckPending.title"),
    message: t("dialog.updateCheckPending.message"),
    defaultId: undefined,
  });
}

/**
 * Only macOS uses `title`; other platforms use `titleComputer`. The detail names the shortcut for
 * the current platform, so the user learns it before allowing control.
 */
export function askToAllowComputerControl(parent: BrowserWindow): Promise<boolean> {
  return showConfirmation({
    parent,
    type: "question",
    title: t(`dialog.computerControlAccess.${process.platform === "darwin" ? "title" : "titleComputer"}`),
    message: t("dialog.computerControlAccess.message"),
    detail: t("dialog.computerControlAccess.detail", { shortcut: getKillSwitchLabel(process.platform) }),
    buttons: [t("dialog.computerControlAccess.allow"), t("common.cancel")],
    // The page chooses the moment, and the user may be about to press Enter elsewhere.
    defaultId: 1,
    cancelId: 1,
  });
}
