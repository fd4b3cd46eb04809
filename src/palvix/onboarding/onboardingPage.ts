/*
 * Follows a hosted onboarding page from its first load until the flow ends. Load events become
 * "ready" or "failed", while navigations out of the lane become a handover to the shell or open in
 * the browser. The states go through `#report`, which remembers the last one and ignores a view
 * that is no longer current. That memory keeps later load events from overwriting a failure.
 */
import type { WebContents } from "electron";
import { markNavigationSelfGuarded } from "../../ipc/pageSecurity.ts";
import { LOAD_ABORTED } from "../../ipc/workspaceViewEvent.shared.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import {
  getWorkspaceSubdomain,
  isOnboardingUrl,
  isWebSignInUrl,
  type OnboardingLane,
  parseHttpsUrl,
} from "./onboardingLanes.ts";
import { onboardingPartitions } from "./onboardingPartitions.ts";
import type { WorkspaceOnboardingState } from "./onboardingState.shared.ts";

const logger = createLogger("ui/workspaceOnboardingView");

interface OnboardingPageOptions {
  readonly lane: OnboardingLane;
  readonly partition: string;
  /** False once the view has been closed or replaced. Its events then have no effect. */
  isCurrent(): boolean;
  onState(state: WorkspaceOnboardingState): void;
}

/** Keeps the hosted page in its lane, and reports how its load goes and where the flow leaves to. */
export class OnboardingPage {
  readonly #contents: WebContents;
  readonly #options: OnboardingPageOptions;
  /**
   * While this is "failed", a finished load is not reported as ready. A rejected `loadURL` counts
   * only while it is "loading".
   */
  #lastStatus: WorkspaceOnboardingState["status"] | undefined;

  constructor(contents: WebContents, options: OnboardingPageOptions) {
    this.#contents = contents;
    this.#options = options;
    markNavigationSelfGuarded(contents);
    // The view never opens a second window. An https link goes to the browser instead, as long as
    // the view is current.
    contents.setWindowOpenHandler(({ url }) => {
      if (options.isCurrent()) openInBrowser(url);
      return { action: "deny" };
    });
    contents.on("will-navigate", (event) => this.#guardNavigation(event));
    contents.on("will-redirect", (event) => this.#guardNavigation(event));
    // A route change by script raises no 'will-navigate' and has already happened here, so it
    // cannot be cancelled, only handed back.
    contents.on("did-navigate-in-page", (_event, url, isMainFrame) => {
      if (!isMainFrame || !options.isCurrent() || isOnboardingUrl(url, options.lane)) return;
      logger.info("[onboarding] Page left its lane client-side; handing back");
      this.#handBackToShell(url);
    });
    contents.on("did-finish-load", () => {
      // Chromium's error page finishes loading too.
      if (this.#lastStatus !== "failed") this.#report({ status: "ready" });
    });
    contents.on("did-fail-load", (_event, code, description, _url, isMainFrame) => {
      // Failures in subframes leave the page usable. An aborted load is no failure either, since
      // the guard itself causes one when it cancels a redirect.
      if (isMainFrame && code !== LOAD_ABORTED) this.#fail(description || `load-failed:${code}`);
    });
    contents.on("render-process-gone", (_event, { reason }) => this.#fail(`renderer:${reason}`));
  }

  load(url: string): void {
    // Reported before the load starts, because it clears an earlier "failed" that would otherwise
    // hide the success of a retry.
    this.#report({ status: "loading" });
    this.#contents.loadURL(url).catch((error) => {
      // `loadURL` also rejects after 'did-fail-load', and when the guard has cancelled a redirect.
      const isAborted = isRecord(error) && error.errno === LOAD_ABORTED;
      // If 'did-fail-load' came first, the status is already "failed", and a second report would
      // replace its reason.
      if (isAborted || this.#lastStatus !== "loading" || !this.#options.isCurrent()) return;
      logger.warn("[onboarding] Could not load the onboarding page", error);
      this.#fail(getErrorMessage(error, "load-failed"));
    });
  }

  #guardNavigation(event: Electron.Event<{ url: string; isMainFrame: boolean }>): void {
    const { url, isMainFrame } = event;
    const { lane, isCurrent } = this.#options;
    if (!isMainFrame || isOnboardingUrl(url, lane)) return;
    // Cancelled before `isCurrent` is asked, so a page whose view has been closed or replaced
    // still cannot leave its lane. It just has no further effect.
    event.preventDefault();
    if (!isCurrent()) return;
    // A workspace host ends the flow with its label. Other pages of the lane's own host return to
    // the shell without one, and the rest open in the browser. A move to "/login" on the lane's
    // host thus also drops the session.
    const subdomain = getWorkspaceSubdomain(url);
    if (subdomain) {
      logger.info("[onboarding] Workspace created; handing over to the shell");
      this.#report({ status: "handed-over", subdomain });
    } else if (tryParseUrl(url)?.hostname === lane.authorityHost) {
      logger.info("[onboarding] Flow left onboarding on its own host; handing back");
      this.#handBackToShell(url);
    } else {
      openInBrowser(url);
    }
  }

  #handBackToShell(url: string): void {
    if (isWebSignInUrl(url)) {
      // The service no longer accepts the cookie, which would still look usable and prevent a new handoff.
      logger.info("[onboarding] Page reached sign-in; dropping its session");
      // The handover does not wait for the purge, and a failed purge does not prevent it.
      onboardingPartitions.purge([this.#options.partition]).catch(() => {});
    }
    this.#report({ status: "handed-over", subdomain: null });
  }

  #fail(reason: string): void {
    this.#report({ status: "failed", reason });
  }

  #report(state: WorkspaceOnboardingState): void {
    if (!this.#options.isCurrent()) return;
    // Recorded before the callback runs, so that a load started from within the callback leaves
    // its own status in place.
    this.#lastStatus = state.status;
    this.#options.onState(state);
  }
}

function openInBrowser(url: string): void {
  // URLs other than https are dropped silently, so a page cannot start another protocol's handler
  // this way.
  if (!parseHttpsUrl(url)) return;
  openExternal(url).catch((error) => logger.warn("Could not open an onboarding link externally", error));
}
