/*
 * Connects the control session with the pages that may use it, the on-screen indicator, the kill
 * switch and the events that end control. Pages send requests over IPC channels, each with its own
 * rule for who may call it. Every status change then comes back through one listener, which shows
 * or removes the indicator and sends the new status to the windows and tabs. Suspending, locking
 * the session, switching tabs or views and leaving the page all stop the session.
 */
import { powerMonitor, type WebContents } from "electron";
import { handle } from "../ipc/handle.ts";
import { listenTo } from "../lang/listenTo.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { isComputerControlPlatform } from "../platform/computerControlSupport.shared.ts";
import { isSessionLocked, SessionLockWatch } from "../platform/sessionLock.ts";
import { getLiveRootWindow } from "../rootWindow/rootWindow.ts";
import { isRootWindowSender } from "../rootWindow/rootWindowSender.ts";
import { currentViewAtom } from "../state/settings/currentView.shared.ts";
import { isComputerControlEnabledAtom } from "../state/settings/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { getDocumentUrl } from "../workspaceContents/documentLifetimes.ts";
import {
  getActiveWorkspaceTabContents,
  getAllWebContents,
  isActiveWorkspaceTabContents,
  isServerTabContents,
  subscribeActiveWorkspaceChange,
} from "../workspaceContents/workspaceContents.ts";
import { CommandRunner } from "./commandRunner.ts";
import { type AccessOutcome, createControlAccess } from "./controlAccess.ts";
import { ControlSession } from "./controlSession.ts";
import { createIndicator } from "./indicatorWindow.ts";
import { createKillSwitch } from "./killSwitch.ts";

const logger = createLogger("computer-control/main");

const COMPUTER_CONTROL_STATUS_CHANNEL = "computer-control/status-changed";

export type ComputerControl = NonNullable<ReturnType<typeof setUpComputerControl>>;

/** Lets the hosted page's AI assistant drive the computer. Returns undefined where that is not possible. */
export function setUpComputerControl() {
  // Returns before any channel is registered, so on other platforms pages find no handler at all.
  if (!isComputerControlPlatform(process)) return undefined;
  logger.info(`Computer control available (${process.platform})`);

  // Refers to `session` before it exists, because the kill switch and the indicator need this
  // callback while the session needs their functions. It must not be called until the session has
  // been created.
  const stopByUser = () => session.stopByUser();
  const { setUpComputerControlKillSwitch, tearDownComputerControlKillSwitch } = createKillSwitch(stopByUser);
  const indicator = createIndicator(stopByUser);
  const runner = new CommandRunner();
  const session: ControlSession = new ControlSession({
    runner,
    activityGuard: setUpComputerControlKillSwitch,
    isSessionLocked,
    runWithIndicatorClickThrough: indicator.runWithIndicatorClickThrough,
  });
  const access = createControlAccess(session);

  const lock = new SessionLockWatch({ onLock: () => session.stop() });

  // Runs at each status change and may run repeatedly in the same state. The kill switch is only
  // torn down here; setting it up is left to the session, which received it as its activity guard.
  function followStatus(): void {
    // The lock is watched only while control is active.
    lock.setActive(session.isActive());
    if (session.isActive()) showIndicator();
    else {
      tearDownComputerControlKillSwitch();
      indicator.hideComputerControlIndicator();
    }
    // Not awaited, so a slow or failed broadcast cannot hold up the indicator.
    broadcastStatus(session).catch((error) =>
      logger.warn("Failed to publish computer-control status", error),
    );
  }

  function showIndicator(): void {
    try {
      indicator.showComputerControlIndicator();
    } catch (error) {
      logger.warn("Failed to create the computer-control indicator", error);
      // Without a visible indicator control must not continue. Stopping changes the status, which
      // can lead back into `followStatus`.
      session.stop();
    }
  }

  // `publishStatus` and `subscribeStatus` are handed over without their object, here and in the
  // result below, so they must not depend on being called as methods.
  const undo = combineUndos(
    registerChannels(session, access),
    desktopStore.sub(isComputerControlEnabledAtom, session.publishStatus),
    session.subscribeStatus(followStatus),
    watchInterruptions(() => session.stop()),
  );

  return {
    isActive: () => session.isActive(),
    subscribeStatus: session.subscribeStatus,
    enableComputerControl: access.enableComputerControl,
    turnOff: () => session.turnOff(),
    stop: stopByUser,
    prepareComputerControlForShutdown: () => session.shutDown(),
    waitForClipboard: () => runner.waitForClipboard(),
    tearDownComputerControl(): void {
      // First, while the status listener is there to remove the indicator and the kill switch.
      session.shutDown();
      undo();
    },
  };
}

function registerChannels(session: ControlSession, access: ReturnType<typeof createControlAccess>): Undo {
  // Reads the status only once the outcome is known, so the page sees the state that its request
  // has led to.
  const computerControlResult = async (outcome: AccessOutcome) => ({
    ...outcome,
    status: await session.getStatus(),
  });
  // Widens a sender check to the app's own root window.
  const orRootWindow = (isAllowed: (sender: WebContents) => boolean) => (sender: WebContents) =>
    isAllowed(sender) || isRootWindowSender(sender);
  const activeTabOnly = { mainFrameOnly: true, isAllowedSender: isActiveWorkspaceTabContents };
  // A hosted page has to be the main frame of the active tab to execute commands, ask for access
  // or turn control off. Switching control on without the consent dialog, by `set-enabled`, is
  // reserved for the root window. Reading the status is open to the server's other tabs as well.
  return combineUndos(
    handle(
      "computer-control/execute",
      (sender, command) => session.execute(command, getDocumentUrl(sender)),
      activeTabOnly,
    ),
    handle("computer-control/get-status", () => session.getStatus(), {
      isAllowedSender: orRootWindow(isServerTabContents),
    }),
    handle(
      "computer-control/request-access",
      (sender) => access.request(sender).then(computerControlResult),
      activeTabOnly,
    ),
    handle(
      "computer-control/stop",
      () => {
        // Comes first, so that the status in the reply already shows the stop.
        session.stopByUser();
        return computerControlResult({ success: true });
      },
      { mainFrameOnly: true, isAllowedSender: orRootWindow(isActiveWorkspaceTabContents) },
    ),
    handle(
      "computer-control/turn-off",
      () => computerControlResult({ success: session.turnOff() }),
      activeTabOnly,
    ),
    handle(
      "computer-control/set-enabled",
      async (_sender, isEnabled) => ({
        success: isEnabled ? await access.enableComputerControl() : session.turnOff(),
      }),
      { isAllowedSender: isRootWindowSender },
    ),
  );
}

async function broadcastStatus(session: ControlSession): Promise<void> {
  const status = await session.getStatus();
  // Shutdown may have begun during the wait above.
  if (session.isComputerControlShutdownPending) return;
  for (const contents of [getLiveRootWindow()?.webContents, ...getAllWebContents()]) {
    // There may be no root window, and sending to destroyed contents would throw.
    if (contents && !contents.isDestroyed()) contents.send(COMPUTER_CONTROL_STATUS_CHANNEL, status);
  }
}

/** Calls `stop` when the user can no longer be watching, or the page that runs the agent goes away. */
function watchInterruptions(stop: () => void): Undo {
  const power = listenTo(powerMonitor);
  power.on("suspend", stop);

  // Removes the listeners of the page being watched now, and is replaced at each change of the
  // active tab.
  let unwatchPage: Undo | undefined;
  const watchActivePage = () => {
    // Drops the old page's listeners first; otherwise a navigation in a background tab would stop
    // control of the new one.
    unwatchPage?.();
    stop();
    const contents = getActiveWorkspaceTabContents();
    const page = contents ? listenTo(contents) : undefined;
    // Only a real change of the main document counts. Moving to an anchor or changing the history
    // state keeps the page's script alive, and an iframe's navigation does not touch it.
    page?.on(
      "did-start-navigation",
      ({ isMainFrame, isSameDocument }) => isMainFrame && !isSameDocument && stop(),
    );
    page?.on("render-process-gone", stop);
    unwatchPage = page?.stop;
  };
  // Watches the page that is already open, as the subscription below reports only later changes.
  // It also calls `stop` once during set-up.
  watchActivePage();
  return combineUndos(
    power.stop,
    desktopStore.sub(currentViewAtom, stop),
    subscribeActiveWorkspaceChange(watchActivePage),
    () => unwatchPage?.(),
  );
}
