import {
  app,
  type BrowserWindow,
  dialog,
  type MessageBoxOptions,
  type MessageBoxReturnValue,
} from "electron";
import { t } from "../i18n/translate.shared.ts";
import { isRootWindowInTerminalDrain } from "../lifecycle/closeGate.ts";
import { getRootWindow } from "./rootWindow.ts";

type Parent = BrowserWindow | undefined;

/** Nothing is asked any more once the application is ending: then there is no parent, and every box gives its no-answer. */
async function getDialogParent(given: Parent, show: boolean): Promise<BrowserWindow | undefined> {
  if (isRootWindowInTerminalDrain()) return undefined;
  let parent: BrowserWindow;
  try {
    parent = given && !given.isDestroyed() ? given : await getRootWindow();
  } catch (error) {
    if (isRootWindowInTerminalDrain()) return undefined;
    throw error;
  }
  if (parent.isDestroyed() || isRootWindowInTerminalDrain()) return undefined;
  if (!show && process.platform !== "darwin") return parent;
  if (parent.isMinimized()) parent.restore();
  if (show || !parent.isVisible()) parent.show();
  return parent;
}

interface Box extends MessageBoxOptions {
  readonly parent?: Parent;
  /** Brings the parent to the front first: the person who asked for this must see it. */
  readonly revealsParent?: boolean;
}

async function ask({
  parent,
  revealsParent = false,
  ...box
}: Box): Promise<MessageBoxReturnValue | undefined> {
  const window = await getDialogParent(parent, revealsParent);
  if (!window) return undefined;
  const options = { noLink: true, ...box };
  return window.isVisible() && !window.isMinimized()
    ? dialog.showMessageBox(window, options)
    : dialog.showMessageBox(options);
}

async function askWhether(box: Box): Promise<boolean> {
  return (await ask(box))?.response === 0;
}

async function tell(box: Omit<Box, "buttons"> & { readonly button?: string }): Promise<void> {
  const { button = t("dialog.signOutFailed.ok"), ...rest } = box;
  await ask({ defaultId: 0, ...rest, buttons: [button] });
}

export function askForAppDataReset(parent?: BrowserWindow): Promise<boolean> {
  return askWhether({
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

export function askForErrorReportingRestart(parent?: BrowserWindow): Promise<boolean> {
  return askWhether({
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

export function askToSignOutAllAccounts(parent?: BrowserWindow): Promise<boolean> {
  return askWhether({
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

export function askToDisconnectAccount(email: string, parent?: BrowserWindow): Promise<boolean> {
  return askWhether({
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

export const AskUpdateInstallResponse = { INSTALL_LATER: 0, INSTALL_NOW: 1 } as const;
export type AskUpdateInstallResponse =
  (typeof AskUpdateInstallResponse)[keyof typeof AskUpdateInstallResponse];

export async function askUpdateInstall(
  version: string,
  parent?: BrowserWindow,
): Promise<AskUpdateInstallResponse> {
  const installsNow = await askWhether({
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
  return installsNow ? AskUpdateInstallResponse.INSTALL_NOW : AskUpdateInstallResponse.INSTALL_LATER;
}

export type ClipRecoveryChoice = "recover" | "later" | "discard";

export async function askToRecoverClipTakes(count: number): Promise<ClipRecoveryChoice | null> {
  const answer = await ask({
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
  if (!answer) return null;
  return (["recover", "later", "discard"] as const)[answer.response] ?? "later";
}

/** Null when nobody was asked, so that the offer can be made in another run. */
export async function askToDownloadArm64Build(): Promise<boolean | null> {
  const answer = await ask({
    type: "info",
    title: t("dialog.arm64Build.title"),
    message: t("dialog.arm64Build.message"),
    detail: t("dialog.arm64Build.detail"),
    buttons: [t("dialog.arm64Build.download"), t("dialog.arm64Build.notNow")],
    defaultId: 0,
    cancelId: 1,
  });
  return answer ? answer.response === 0 : null;
}

export function warnAboutSignOutFailure(parent?: BrowserWindow): Promise<void> {
  return tell({
    parent,
    type: "error",
    title: t("dialog.signOutFailed.title"),
    message: t("dialog.signOutFailed.message"),
  });
}

export function warnAboutInterruptedSignIn(): Promise<void> {
  return tell({ type: "warning", message: t("login.error.signInInterrupted") });
}

export function warnAboutIncompleteRemoteSignOut(
  reason: "pending" | "credential-rejected",
  parent?: BrowserWindow,
): Promise<void> {
  return tell({
    parent,
    type: "warning",
    title: t("dialog.remoteSignOutIncomplete.title"),
    message: t(`dialog.remoteSignOutIncomplete.${reason}`),
  });
}

/** The texts are the caller's own: a page of the shell, or another part that failed on its behalf. */
export function warnAboutChromeBarFailure(
  parent: BrowserWindow | undefined,
  title: string,
  message: string,
): Promise<void> {
  return tell({ parent, type: "error", title, message });
}

export function notifyUpToDate(parent?: BrowserWindow): Promise<void> {
  return tell({
    parent,
    type: "info",
    title: t("dialog.upToDate.title"),
    message: t("dialog.upToDate.message"),
    button: t("dialog.upToDate.ok"),
  });
}

export function warnAboutUpdateCheckError(detail: string | undefined, parent?: BrowserWindow): Promise<void> {
  return tell({
    parent,
    type: "error",
    title: t("dialog.updateCheckError.title"),
    message: t("dialog.updateCheckError.message"),
    detail: detail || undefined,
    button: t("dialog.updateCheckError.ok"),
  });
}

export function warnAboutUpdateDownloadError(
  detail: string | undefined,
  parent?: BrowserWindow,
): Promise<void> {
  return tell({
    parent,
    type: "error",
    title: t("dialog.updateDownloadError.title"),
    message: t("dialog.updateDownloadError.message"),
    detail: detail || undefined,
    button: t("dialog.updateDownloadError.ok"),
  });
}

export interface ProtocolDecision {
  readonly allowed: boolean;
  readonly dontAskAgain: boolean;
}

export async function askForOpeningExternalProtocol(
  url: URL,
  parent?: BrowserWindow,
): Promise<ProtocolDecision> {
  const answer = await ask({
    parent,
    revealsParent: true,
    type: "warning",
    title: t("dialog.openingExternalProtocol.title"),
    message: t("dialog.openingExternalProtocol.message", { protocol: url.protocol }),
    detail: t("dialog.openingExternalProtocol.detail", { url: url.href }),
    checkboxLabel: t("dialog.openingExternalProtocol.dontAskAgain"),
    checkboxChecked: false,
    buttons: [t("dialog.openingExternalProtocol.yes"), t("dialog.openingExternalProtocol.no")],
    defaultId: 1,
    cancelId: 1,
  });
  // A dismissed box with its mark set keeps the denial.
  return { allowed: answer?.response === 0, dontAskAgain: answer?.checkboxChecked ?? false };
}

export function askForMediaPermissionSettings(
  device: "microphone" | "camera",
  parent?: BrowserWindow,
  restricted = false,
): Promise<boolean> {
  const permissionType = t(`dialog.mediaPermission.${device}`);
  const getDetail = () => {
    if (restricted) return t("dialog.mediaPermission.restricted");
    if (process.platform === "win32") return t("dialog.mediaPermission.detailWindows");
    return t("dialog.mediaPermission.detail", { permissionType, appName: app.getName() });
  };
  return askWhether({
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
  return tell({
    type: "info",
    title: t("dialog.updateCheckPending.title"),
    message: t("dialog.updateCheckPending.message"),
    button: t("dialog.updateCheckError.ok"),
    defaultId: undefined,
  });
}
