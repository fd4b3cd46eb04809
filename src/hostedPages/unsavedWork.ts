import type { WebContents } from "electron";
import { createValidatedIpcListener } from "../ipc/gate.ts";
import { PAGE_LEAVING_CHANNEL } from "../ipc/pageLeaving.shared.ts";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { getHostWindow } from "../rootWindow/hostWindow.ts";
import { confirmWorkspaceDocumentDisruption } from "../workspaceContents/disruptionGuard.ts";
import { isLeavingAgreed, withdrawAgreementToLeave } from "../workspaceContents/pageConsent.ts";
import { isActiveWorkspaceTabContents } from "../workspaceContents/workspaceContents.ts";

/**
 * Handles 'will-prevent-unload'. Electron shows no dialog when a `beforeunload` handler blocks a navigation,
 * so the click would seem to do nothing. The page unloads if leaving was already confirmed. If the page
 * started the navigation itself, the user is asked. In every other case, such as a discard, it stays.
 *
 * `divertIfForeign` receives the destination URL. It returns true if it has taken the URL over, in which case
 * the page does not need to unload.
 */
export function askBeforeLosingWork(contents: WebContents, divertIfForeign: (url: string) => boolean): void {
  // 'will-prevent-unload' fires before any event that names the destination, so the bridge reports it.
  let destination: string | undefined;
  const onPageLeaving = createValidatedIpcListener(
    PAGE_LEAVING_CHANNEL,
    (_event, url) => {
      withdrawAgreementToLeave(contents);
      destination = url ?? undefined;
    },
    ({ senderFrame }) => isMainFrame(senderFrame, contents),
  );
  contents.ipc.on(PAGE_LEAVING_CHANNEL, onPageLeaving);
  contents.on("did-start-navigation", (navigation) => {
    if (navigation.isMainFrame && !navigation.isSameDocument) destination = undefined;
  });
  contents.on("will-prevent-unload", (event) => {
    const url = destination;
    destination = undefined;
    if (isLeavingAgreed(contents)) return event.preventDefault();
    if (!url || !isActiveWorkspaceTabContents(contents) || divertIfForeign(url)) return;
    void askToLeave(contents, url);
  });
}

async function askToLeave(contents: WebContents, url: string): Promise<void> {
  // `loadURL` with the current URL would only scroll to its fragment.
  const action = url === contents.getURL() ? "reload" : "navigate";
  const known = { hasUnsavedWork: true };
  if (!(await confirmWorkspaceDocumentDisruption(action, contents, getHostWindow(), known))) return;
  if (action === "reload") contents.reload();
  // Load failures reach the root page through the view's forwarded events.
  else await contents.loadURL(url).catch(() => {});
}
