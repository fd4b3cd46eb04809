import type { WebContents } from "electron";
import { LOAD_ABORTED } from "../../ipc/workspaceViewEvent.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getPageFailure, isBlank, isFormAnswer } from "../../workspaceContents/pageState.ts";

const logger = createLogger("shell-store");

const RELOAD_AFTER_FALLBACK_LIMIT = 2;

/** Chromium's errors for a server that cannot be reached. A certificate error, say, is not hidden. */
const CONNECTION_ERROR_CODES: ReadonlySet<number> = new Set([
  -7, // TIMED_OUT
  -21, // NETWORK_CHANGED
  -100, // CONNECTION_CLOSED
  -101, // CONNECTION_RESET
  -102, // CONNECTION_REFUSED
  -103, // CONNECTION_ABORTED
  -104, // CONNECTION_FAILED
  -105, // NAME_NOT_RESOLVED
  -106, // INTERNET_DISCONNECTED
  -109, // ADDRESS_UNREACHABLE
  -111, // TUNNEL_CONNECTION_FAILED
  -118, // CONNECTION_TIMED_OUT
  -130, // PROXY_CONNECTION_FAILED
  -137, // NAME_RESOLUTION_FAILED
  -138, // NETWORK_ACCESS_DENIED
  -324, // EMPTY_RESPONSE
  -331, // NETWORK_IO_SUSPENDED
]);

interface LoadHooks {
  /** Resolves to true if the URL should be loaded again. */
  handleConnectionFailure(url: URL): Promise<boolean>;
  onLoaded(url: string): void;
}

/** Loads a page again, from the store, after its origin could not be reached. */
export function watchLoadsForFallback(contents: WebContents, hooks: LoadHooks): void {
  let fallbackReloads = 0;

  async function fallBack(url: URL, rawUrl: string): Promise<void> {
    if (!(await hooks.handleConnectionFailure(url))) return;
    // The probes take seconds, in which the user may have closed the tab or gone elsewhere.
    if (contents.isDestroyed() || !getPageFailure(contents) || contents.getURL() !== rawUrl) return;
    // A failure arrives as another 'did-fail-load'.
    contents.loadURL(rawUrl).catch(() => {});
  }

  contents.on("did-fail-load", (_event, code, _description, rawUrl, isMainFrame) => {
    if (!isMainFrame || code === LOAD_ABORTED) return;
    const url = tryParseUrl(rawUrl);
    if (!url || !CONNECTION_ERROR_CODES.has(code) || isFormAnswer(contents)) return;
    if (fallbackReloads >= RELOAD_AFTER_FALLBACK_LIMIT) return;
    fallbackReloads += 1;
    fallBack(url, rawUrl).catch((error) => logger.warn("could not fall back to the shell store", error));
  });
  // An error page emits 'did-finish-load' too, possibly after the reload has started. Counting that as a
  // success would lift the limit and reload for ever, so only a document that committed counts.
  contents.on("did-finish-load", () => {
    if (isBlank(contents)) return;
    fallbackReloads = 0;
    hooks.onLoaded(contents.getURL());
  });
}
