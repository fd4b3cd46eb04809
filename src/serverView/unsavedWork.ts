import { BrowserWindow, dialog, type WebContents } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { withPromiseTimeout } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { PAGE_LEAVING_CHANNEL } from "./pageLeaving.shared.ts";

const logger = createLogger("serverView/unsavedWork");

type LeavingAction = "navigate" | "closeTab" | "reload" | "quit" | "exit";

interface Departure {
  readonly action: LeavingAction;
  /** Leaves the page; called again once the person agreed to lose their work. */
  run(): void;
  isConfirmed: boolean;
  /** Where the page itself wants to go. */
  readonly url?: string;
}

const departures = new WeakMap<WebContents, Departure>();

/** Leaves a page's document. A page with unsaved work may refuse; then the person is asked. */
export function leavePage(contents: WebContents, action: LeavingAction, run: () => void): void {
  departures.set(contents, { action, run, isConfirmed: false });
  run();
}

/** Whether what a page is being left for still holds: the person may have chosen to stay. */
export function isLeavingPageFor(contents: WebContents, action: LeavingAction): boolean {
  return departures.get(contents)?.action === action;
}

/**
 * Without this, a page that refuses to unload just stays, and the click seems to have done nothing. `leadsElsewhere`
 * takes an address that the page wants to go to, and opens it itself when the page has no need to be left for it.
 */
export function askBeforeLosingWork(contents: WebContents, leadsElsewhere: (url: string) => boolean): void {
  // The page refuses before the engine tells where it would have gone.
  contents.ipc.on(PAGE_LEAVING_CHANNEL, (_event, url: unknown) => {
    if (typeof url !== "string") return;
    const run = () => void contents.loadURL(url).catch(() => {});
    departures.set(contents, { action: "navigate", run, isConfirmed: false, url });
  });
  contents.on("did-navigate", () => {
    // The next document has not agreed to anything.
    if (!isLeavingPageFor(contents, "closeTab")) departures.delete(contents);
  });
  contents.on("will-prevent-unload", (event) => {
    const departure = departures.get(contents);
    if (!departure) return;
    if (departure.isConfirmed) event.preventDefault();
    else if (departure.url === undefined || !leadsElsewhere(departure.url)) askToLeave(contents, departure);
  });
}

function askToLeave(contents: WebContents, departure: Departure): void {
  confirmLoss(contents, departure.action).then(
    (isConfirmed) => {
      if (contents.isDestroyed() || departures.get(contents) !== departure) return;
      if (!isConfirmed) {
        departures.delete(contents);
        return;
      }
      departure.isConfirmed = true;
      departure.run();
    },
    (error) => logger.error("Could not ask about unsaved work", error),
  );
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

async function confirmLoss(contents: WebContents, action: LeavingAction): Promise<boolean> {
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
