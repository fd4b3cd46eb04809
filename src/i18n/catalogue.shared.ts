import { common } from "./en/common.shared.ts";
import { computerControl } from "./en/computerControl.shared.ts";
import { contextMenu } from "./en/contextMenu.shared.ts";
import { dialog } from "./en/dialog.shared.ts";
import { downloads } from "./en/downloads.shared.ts";
import { error } from "./en/error.shared.ts";
import { errorBoundary } from "./en/errorBoundary.shared.ts";
import { externalMeeting } from "./en/externalMeeting.shared.ts";
import { externalMeetingNotification } from "./en/externalMeetingNotification.shared.ts";
import { findInPage } from "./en/findInPage.shared.ts";
import { jumpList } from "./en/jumpList.shared.ts";
import { launchSplash } from "./en/launchSplash.shared.ts";
import { loadingError } from "./en/loadingError.shared.ts";
import { login } from "./en/login.shared.ts";
import { menus } from "./en/menus.shared.ts";
import { nativeCard } from "./en/nativeCard.shared.ts";
import { notifications } from "./en/notifications.shared.ts";
import { notifier } from "./en/notifier.shared.ts";
import { pip } from "./en/pip.shared.ts";
import { reportAiContentEmail } from "./en/reportAiContentEmail.shared.ts";
import { screenSharing } from "./en/screenSharing.shared.ts";
import { sidebar } from "./en/sidebar.shared.ts";
import { startup } from "./en/startup.shared.ts";
import { startupFailure } from "./en/startupFailure.shared.ts";
import { taskbar } from "./en/taskbar.shared.ts";
import { toolbar } from "./en/toolbar.shared.ts";
import { tray } from "./en/tray.shared.ts";
import { workspace } from "./en/workspace.shared.ts";

/** All user-visible strings. A key is the dotted path to its string, e.g. "dialog.resetAppData.title". */
export const catalogue = {
  contextMenu,
  dialog,
  startup,
  launchSplash,
  error,
  downloads,
  findInPage,
  reportAiContentEmail,
  common,
  computerControl,
  login,
  menus,
  pip,
  startupFailure,
  errorBoundary,
  loadingError,
  sidebar,
  tray,
  toolbar,
  externalMeetingNotification,
  nativeCard,
  jumpList,
  taskbar,
  screenSharing,
  workspace,
  externalMeeting,
  notifications,
  notifier,
} as const;
