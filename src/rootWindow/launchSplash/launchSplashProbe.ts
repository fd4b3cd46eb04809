import type { WebContents } from "electron";
import { LOAD_ABORTED } from "../../ipc/workspaceViewEvent.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { runInDocument } from "../../workspaceContents/documentLifetimes.ts";
import { hasCommittedDocument } from "../../workspaceContents/pageState.ts";
import { LAUNCH_SPLASH_MAX_MS } from "./launchSplashTimes.shared.ts";

const POLL_INTERVAL_MS = 50;
/** A workspace that has rendered but shows no content for this long counts as ready: it may just be empty. */
const EMPTY_SHELL_WAIT_MS = 3500;
/** DOM content reaches the screen a few frames later. */
const PAINT_WAIT_MS = 100;

/** Resolves to "ready" once the page shows visible content, or "timeout" after `LAUNCH_SPLASH_MAX_MS`. */
export const READINESS_PROBE = /* js */ `new Promise((answer) => {
  const hasText = (element) => element.textContent.trim() !== "";
  const showsContent = (height) => {
    let element = document.elementFromPoint(Math.floor(innerWidth / 2), Math.floor(innerHeight * height));
    if (!element || element.matches("html, body, #zorbel-app-shell")) return false;
    if (element.matches("button, a") && !hasText(element)) element = element.parentElement;
    return hasText(element) || element.matches("img, canvas, video, svg, path");
  };
  const isPainted = () => {
    try {
      return [0.3, 0.55, 0.8].some(showsContent);
    } catch {
      return false;
    }
  };

  const startedAt = performance.now();
  let renderedAt, paintedAt;
  const isReady = (now) => {
    if (document.documentElement?.getAttribute("data-zorbel-app-rendered") !== "true") return false;
    renderedAt ??= now;
    if (!isPainted()) return now - renderedAt >= ${EMPTY_SHELL_WAIT_MS};
    paintedAt ??= now;
    return now - paintedAt >= ${PAINT_WAIT_MS};
  };
  const poll = () => {
    const now = performance.now();
    if (now - startedAt > ${LAUNCH_SPLASH_MAX_MS}) answer("timeout");
    else if (isReady(now)) answer("ready");
    else setTimeout(poll, ${POLL_INTERVAL_MS});
  };
  poll();
})`;

export type WorkspaceOutcome = "workspace-painted" | "workspace-load-failed" | "workspace-renderer-gone";

/**
 * Calls `onOutcome` when the workspace page has painted, failed to load or crashed, until the undo is called.
 */
export function watchActiveWorkspace(
  contents: WebContents,
  onOutcome: (outcome: WorkspaceOutcome) => void,
): Undo {
  let isWatching = true;
  const probe = async () => {
    try {
      const answer = await runInDocument(contents, READINESS_PROBE);
      if (answer === "ready" && isWatching) onOutcome("workspace-painted");
    } catch {
      // The document was unloaded. The next one is probed on its own 'dom-ready'.
    }
  };

  const page = listenTo(contents);
  page.on("dom-ready", probe);
  page.on("did-fail-load", (_event, errorCode, _description, _url, isMainFrame) => {
    if (isMainFrame && errorCode !== LOAD_ABORTED) onOutcome("workspace-load-failed");
  });
  page.on("render-process-gone", () => onOutcome("workspace-renderer-gone"));
  if (hasCommittedDocument(contents)) void probe();
  return () => {
    isWatching = false;
    page.stop();
  };
}
