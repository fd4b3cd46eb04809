import type { WebContents } from "electron";
import { createValidatedIpcListener } from "../ipc/gate.ts";
import { PAGE_LEAVING_CHANNEL } from "../ipc/pageLeaving.shared.ts";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { getLiveRootWindow } from "../rootWindow/rootWindow.ts";
import { confirmWorkspaceDocumentDisruption } from "../workspaceContents/disruptionGuard.ts";
import {
  isLeavingAgreed,
  type LeavingAttempt,
  noteLeavingAttempt,
  takeLeavingAttempt,
  withdrawAgreementToLeave,
} from "../workspaceContents/pageConsent.ts";
import { notePageLeaving } from "../workspaceContents/pageState.ts";
import { isActiveWorkspaceTabContents } from "../workspaceContents/workspaceContents.ts";

/** A navigation that the page started itself. */
interface OwnAttempt extends LeavingAttempt {
  readonly url: string;
}

/**
 * Handles 'will-prevent-unload'. Electron shows no dialog when a `beforeunload` handler blocks a navigation,
 * so the click would seem to do nothing. The page unloads if the user has already confirmed that. If the
 * navigation came from `leaveDocument` or from the shown page itself, the user is asked. In every other case,
 * such as a discard, the page stays.
 *
 * `divertIfForeign` receives the destination of the page's own navigation. It returns true if it has taken
 * the URL over, in which case the page does not need to unload.
 */
export function askBeforeLosingWork(contents: WebContents, divertIfForeign: (url: string) => boolean): void {
  // 'will-prevent-unload' fires before any event that names the destination, so the bridge reports it.
  const onPageLeaving = createValidatedIpcListener(
    PAGE_LEAVING_CHANNEL,
    (_event, url) => {
      withdrawAgreementToLeave(contents);
      takeLeavingAttempt(contents);
      notePageLeaving(contents, url === null);
      if (url) noteLeavingAttempt(contents, describeOwnAttempt(contents, url));
    },
    ({ senderFrame }) => isMainFrame(senderFrame, contents),
  );
  contents.ipc.on(PAGE_LEAVING_CHANNEL, onPageLeaving);
  // A navigation that has started is past `beforeunload`.
  contents.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) takeLeavingAttempt(contents);
  });
  contents.on("will-prevent-unload", (event) => {
    const attempt = takeLeavingAttempt(contents);
    if (isLeavingAgreed(contents)) return event.preventDefault();
    if (!attempt) return;
    if (isOwnAttempt(attempt) && (!isActiveWorkspaceTabContents(contents) || divertIfForeign(attempt.url))) {
      return;
    }
    void askToLeave(contents, attempt);
  });
}

const isOwnAttempt = (attempt: LeavingAttempt): attempt is OwnAttempt => "url" in attempt;

function describeOwnAttempt(contents: WebContents, url: string): OwnAttempt {
  // `loadURL` with the current URL would only scroll to its fragment.
  if (url === contents.getURL()) return { url, action: "reload", repeat: () => contents.reload() };
  // Load failures reach the root page through the view's forwarded events.
  return { url, action: "navigate", repeat: () => void contents.loadURL(url).catch(() => {}) };
}

async function askToLeave(contents: WebContents, { action, repeat }: LeavingAttempt): Promise<void> {
  const known = { hasUnsavedWork: true };
  if (await confirmWorkspaceDocumentDisruption(action, contents, getLiveRootWindow(), known)) repeat();
}
