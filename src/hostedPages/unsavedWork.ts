import type { WebContents } from "electron";
import { createValidatedIpcListener } from "../ipc/gate.ts";
import { PAGE_LEAVING_CHANNEL } from "../ipc/pageLeaving.shared.ts";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { getHostWindow } from "../rootWindow/hostWindow.ts";
import { confirmWorkspaceDocumentDisruption } from "../workspaceContents/disruptionGuard.ts";
import { isLeavingAgreed, withdrawAgreementToLeave } from "../workspaceContents/pageConsent.ts";
import { isActiveWorkspaceTabContents } from "../workspaceContents/workspaceContents.ts";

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
    if (!url || !isActiveWorkspaceTabContents(contents) || leadsElsewhere(url)) return;
    void askToLeave(contents, url);
  });
}

async function askToLeave(contents: WebContents, url: string): Promise<void> {
  // Loading the address that a page is at would only scroll to its fragment.
  const action = url === contents.getURL() ? "reload" : "navigate";
  const known = { hasUnsavedWork: true };
  if (!(await confirmWorkspaceDocumentDisruption(action, contents, getHostWindow(), known))) return;
  if (action === "reload") contents.reload();
  // What goes wrong is told by the view's events, to the page that shows the tab.
  else await contents.loadURL(url).catch(() => {});
}
