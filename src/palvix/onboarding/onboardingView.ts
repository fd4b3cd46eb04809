import { type BrowserWindow, nativeTheme, type WebContents, WebContentsView } from "electron";
import { createHardenedWebPreferences } from "../../ipc/pageSecurity.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getAppBackgroundColor } from "../../rootWindow/chrome.ts";
import { CHROME_BAR_HEIGHT, SIDEBAR_RAIL_WIDTH } from "../../rootWindow/chromeBar.shared.ts";
import { yieldInputToOverlay } from "../../rootWindow/overlay/overlayView.ts";
import { removePageView } from "../../rootWindow/pageFocus.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { subscribeSelectedViewActivation } from "../../serverView/viewRequestHandlers.ts";
import { raiseCoversAboveWorkspaces } from "../../serverView/views/placement/stacking.ts";
import { isSideBarEnabledAtom } from "../../state/settings/settings.shared.ts";
import { PALVIX_WORKSPACE_ONBOARDING_STATE } from "../../store/actions.shared.ts";
import { desktopStore, getState } from "../../store/store.shared.ts";
import { parseAuthorityUrl } from "./onboardingLanes.ts";
import { OnboardingPage } from "./onboardingPage.ts";
import { buildWorkspaceOnboardingPartitions, onboardingPartitions } from "./onboardingPartitions.ts";
import type { WorkspaceOnboardingPage, WorkspaceOnboardingState } from "./onboardingState.shared.ts";

const logger = createLogger("ui/workspaceOnboardingView");

interface OnboardingViewRequest {
  readonly page: WorkspaceOnboardingPage;
  readonly partition: string;
  readonly url: string;
}

interface OpenView {
  readonly view: WebContentsView;
  /** Kept separately, because `view.webContents` is undefined once the page is destroyed. */
  readonly contents: WebContents;
  readonly host: BrowserWindow;
  readonly stopFollowing: Undo;
}

/** Shows the service's create-workspace flow or account settings to an account without a workspace. */
function createOnboardingView() {
  let current: OpenView | undefined;
  let onboardingRequest: object | undefined;

  /** Returns false, and leaves any open view alone, if the URL is refused or there is no window. */
  function openWorkspaceOnboardingView({ page, partition, url }: OnboardingViewRequest): boolean {
    const authorityHost = parseAuthorityUrl(url)?.hostname;
    if (!authorityHost) {
      logger.warn("[onboarding] Refused a view outside a Zorbel auth authority");
      return false;
    }
    const host = getLiveRootWindow();
    if (!host) return false;
    closeWorkspaceOnboardingView();
    onboardingPartitions.onboardingPartition = partition;

    const view = new WebContentsView({
      webPreferences: createHardenedWebPreferences({ partition, autoplayPolicy: "user-gesture-required" }),
    });
    const contents = view.webContents;
    allowCopying(contents);
    const stopFollowing = combineUndos(
      followWindow(view, host),
      subscribeSelectedViewActivation(closeWorkspaceOnboardingView),
    );
    current = { view, contents, host, stopFollowing };
    view.setVisible(false);
    host.contentView.addChildView(view);
    raiseCoversAboveWorkspaces();
    yieldInputToOverlay(contents);
    new OnboardingPage(contents, {
      lane: { page, authorityHost },
      partition,
      isCurrent: () => current?.view === view,
      onState(state) {
        if (state.status === "ready") view.setVisible(true);
        publishState(host, state);
      },
    }).load(url);
    return true;
  }

  /** Also voids the current start request. The partition and its data stay. */
  function closeWorkspaceOnboardingView(): void {
    onboardingRequest = undefined;
    if (!current) return;
    const closing = current;
    current = undefined;
    disposeView(closing);
  }

  /** Returns false if there is no visible view to focus. */
  function focusWorkspaceOnboardingView(): boolean {
    if (!current?.view.getVisible() || current.contents.isDestroyed()) return false;
    current.contents.focus();
    return true;
  }

  /** Returns the page that covers the sign-in view, or will once it has loaded. */
  function getWorkspaceOnboardingPage(): WebContents | undefined {
    return current?.contents.isDestroyed() ? undefined : current?.contents;
  }

  /** Returns a check that holds until another request begins or the view is closed. */
  function beginWorkspaceOnboardingRequest(): () => boolean {
    const request = {};
    onboardingRequest = request;
    return () => onboardingRequest === request;
  }

  return {
    openWorkspaceOnboardingView,
    closeWorkspaceOnboardingView,
    focusWorkspaceOnboardingView,
    getWorkspaceOnboardingPage,
    beginWorkspaceOnboardingRequest,
  };
}

export const {
  openWorkspaceOnboardingView,
  closeWorkspaceOnboardingView,
  focusWorkspaceOnboardingView,
  getWorkspaceOnboardingPage,
  beginWorkspaceOnboardingRequest,
} = createOnboardingView();

/** Wipes the accounts' onboarding partitions. Closes the view first if it uses one of them. */
export async function clearWorkspaceOnboardingSession(userHashes: readonly string[]): Promise<void> {
  const partitions = buildWorkspaceOnboardingPartitions(userHashes);
  if (partitions.length === 0) return;
  if (partitions.some((partition) => partition === onboardingPartitions.onboardingPartition)) {
    closeWorkspaceOnboardingView();
    onboardingPartitions.onboardingPartition = undefined;
  }
  await onboardingPartitions.purge(partitions);
}

/** Keeps the view over the workspace area, in the colour of the OS theme. */
function followWindow(view: WebContentsView, host: BrowserWindow): Undo {
  const paint = () => view.setBackgroundColor(getAppBackgroundColor());
  const place = () => {
    if (host.isDestroyed()) return;
    const { width, height } = host.getContentBounds();
    const hasRail = getState().servers.length > 0 && desktopStore.get(isSideBarEnabledAtom);
    // The root page keeps its zoom while this view is open.
    const zoom = host.webContents.getZoomFactor();
    const x = Math.min(hasRail ? Math.round(SIDEBAR_RAIL_WIDTH * zoom) : 0, width);
    const y = Math.min(Math.round(CHROME_BAR_HEIGHT * zoom), height);
    view.setBounds({ x, y, width: width - x, height: height - y });
  };
  paint();
  place();
  const theme = listenTo(nativeTheme);
  theme.on("updated", paint);
  const window = listenTo(host);
  window.on("resize", place);
  window.on("enter-full-screen", place);
  window.on("leave-full-screen", place);
  return combineUndos(theme.stop, window.stop, desktopStore.sub(isSideBarEnabledAtom, place));
}

/** Lets the page's "Copy link" work. By default, sessions refuse every permission. */
function allowCopying(page: WebContents): void {
  const isAllowed = (asking: WebContents | null, permission: string, isMainFrame: boolean) =>
    permission === "clipboard-sanitized-write" && asking === page && isMainFrame;
  page.session.setPermissionRequestHandler((asking, permission, answer, { isMainFrame }) =>
    answer(isAllowed(asking, permission, isMainFrame)),
  );
  page.session.setPermissionCheckHandler((asking, permission, _origin, { isMainFrame }) =>
    isAllowed(asking, permission, isMainFrame),
  );
}

function publishState(host: BrowserWindow, state: WorkspaceOnboardingState): void {
  try {
    if (!host.isDestroyed()) host.webContents.send(PALVIX_WORKSPACE_ONBOARDING_STATE, state);
  } catch (error) {
    logger.warn("Could not publish onboarding state", error);
  }
}

function disposeView({ view, contents, host, stopFollowing }: OpenView): void {
  stopFollowing();
  try {
    if (!host.isDestroyed()) removePageView(host, view, contents);
  } catch (error) {
    logger.warn("[onboarding] Could not detach the onboarding view", error);
  }
  try {
    if (!contents.isDestroyed()) contents.close();
  } catch (error) {
    logger.warn("[onboarding] Could not close the onboarding view", error);
  }
}
