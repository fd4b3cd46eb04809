import type { Session, WebContents } from "electron";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { sanitizeErrorForLog } from "../../../logging/scrubbing.shared.ts";

const logger = createLogger("serverView/sessionFlush");

const SESSION_FLUSH_DEBOUNCE_MS = 2000;

/** The tabs of a workspace share its session, and therefore one timer. */
const flushTimers = new WeakMap<Session, NodeJS.Timeout>();

/** Writes a hosted page's cookies and storage to disk soon after each navigation, and when it closes. */
export function installWorkspaceSessionFlush(page: WebContents): void {
  // Read now, because a destroyed page no longer has one.
  const { session } = page;
  let lastLocation: string | undefined;
  const noteNavigation = (url: string) => {
    lastLocation = getPathAndQuery(url);
    scheduleSessionFlush(session);
  };
  page.on("did-finish-load", () => scheduleSessionFlush(session));
  page.on("did-navigate", (_event, url) => noteNavigation(url));
  page.on("did-navigate-in-page", (_event, url) => {
    const isFragmentChange = lastLocation !== undefined && getPathAndQuery(url) === lastLocation;
    if (!isFragmentChange) noteNavigation(url);
  });
  page.once("destroyed", () => void flushSession(session));
}

function getPathAndQuery(text: string): string | undefined {
  const url = tryParseUrl(text);
  return url && url.pathname + url.search;
}

function scheduleSessionFlush(session: Session): void {
  clearTimeout(flushTimers.get(session));
  const timer = setTimeout(() => void flushSession(session), SESSION_FLUSH_DEBOUNCE_MS);
  timer.unref();
  flushTimers.set(session, timer);
}

async function flushSession(session: Session): Promise<void> {
  clearTimeout(flushTimers.get(session));
  flushTimers.delete(session);
  try {
    await session.cookies.flushStore();
    session.flushStorageData();
  } catch (error) {
    logger.warn("Failed to flush workspace session storage", sanitizeErrorForLog(error));
  }
}
