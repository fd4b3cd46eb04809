import { BrowserWindow, dialog, type WebContents } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { withPromiseTimeout } from "../lang/time.shared.ts";
import { getHostWindow } from "../rootWindow/hostWindow.ts";
import { confirmWorkspaceDocumentDisruption } from "./disruptionGuard.ts";
import { isLeavingAgreed, withdrawAgreementToLeave } from "./pageConsent.ts";
import { PAGE_LEAVING_CHANNEL } from "./pageLeaving.shared.ts";
import { isActiveWorkspaceTabContents } from "./workspaceContents.ts";

/**
 * Answers for a page whose before-unload handler refuses. The engine shows no question of its own: the page would
 * just stay, and the click seem to have done nothing. So it goes when that was agreed, the person is asked when it
 * set out by itself, and it stays in every other case, as when it is to be put away.
 *
 * `leadsElsewhere` takes an address that the page wants to go to, and opens it itself when the page has no need to be
 * left for it.
 */
export function askBeforeLosingWork(contents: WebContents, leadsElsewhere: (url: string) => boolean): void {
  // The page refuses before the engine tells where it would have gone: its bridge script does.
  let destination: string | undefined;
  contents.ipc.on(PAGE_LEAVING_CHANNEL, ({ senderFrame }, url: unknown) => {
    if (!isMainFrame(senderFrame, contents)) return;
    withdrawAgreementToLeave(contents);
    destination = typeof url === "string" ? url : undefined;
  });
  contents.on("did-start-navigation", (navigation) => {
    if (navigation.isMainFrame && !navigation.isSameDocument) destination = undefined;
  });
  contents.on("will-prevent-unload", (event) => {
    const url = destination;
    destination = undefined;
    if (isLeavingAgreed(contents)) event.preventDefault();
    else if (url && isActiveWorkspaceTabContents(contents) && !leadsElsewhere(url))
      void askToLeave(contents, url);
  });
}

async function askToLeave(contents: WebContents, url: string): Promise<void> {
  const known = { hasUnsavedWork: true };
  if (!(await confirmWorkspaceDocumentDisruption("navigate", contents, getHostWindow(), known))) return;
  // What goes wrong is told by the view's events, to the page that shows the tab.
  await contents.loadURL(url).catch(() => {});
}

const ASK_PAGE_WITHIN_MS = 1000;
/** Beside the worlds of the page and its bridge script. */
const QUESTION_WORLD = 1013;

/** What the engine asks before a page is left, without leaving it. Only somebody who used the page has work in it. */
const HAS_UNSAVED_WORK = `navigator.userActivation.hasBeenActive && (() => {
  const event = document.createEvent("BeforeUnloadEvent");
  event.initEvent("beforeunload", false, true);
  return !dispatchEvent(event) || event.returnValue !== "";
})()`;

async function hasUnsavedWork(contents: WebContents): Promise<boolean> {
  const answer = contents.executeJavaScriptInIsolatedWorld(QUESTION_WORLD, [{ code: HAS_UNSAVED_WORK }]);
  // A page that hangs has nothing left to save.
  return withPromiseTimeout(answer, ASK_PAGE_WITHIN_MS, "").catch(() => false);
}

/** Quitting leaves all pages at once, and none of them may refuse: the person is asked before it begins. */
export async function confirmQuitting(pages: readonly WebContents[]): Promise<boolean> {
  const answers = await Promise.all(pages.map(hasUnsavedWork));
  const [page] = pages.filter((contents, index) => answers[index] && !contents.isDestroyed());
  return !page || confirmLoss(page, process.platform === "win32" ? "exit" : "quit");
}

async function confirmLoss(contents: WebContents, action: "quit" | "exit"): Promise<boolean> {
  const options: Electron.MessageBoxOptions = {
    type: "warning",
    title: t("dialog.meetingDisruption.unsavedWork.title"),
    message: t("dialog.meetingDisruption.unsavedWork.message"),
    detail: t("dialog.meetingDisruption.unsavedWork.detail"),
    buttons: [
      t(`dialog.meetingDisruption.unsavedWork.${action}`),
      t("dialog.meetingDisruption.unsavedWork.stay"),
    ],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  };
  const window = BrowserWindow.fromWebContents(contents);
  const { response } = await (window
    ? dialog.showMessageBox(window, options)
    : dialog.showMessageBox(options));
  return response === 0;
}
