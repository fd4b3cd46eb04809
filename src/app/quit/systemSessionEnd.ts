import { type BrowserWindow, powerMonitor } from "electron";
import { cancelDownloadsForShutdown } from "../../hostedPages/downloads/workspaceDownloads.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { finishQuit } from "../../lifecycle/finishQuit.ts";
import { cancelPendingRelaunchForSystemShutdown } from "../../lifecycle/relaunch.ts";
import {
  claimTerminalAction,
  isQuitPreparationComplete,
  prepareAppForQuit,
  releaseTerminalAction,
} from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { flushActivePersistPartitionCookies } from "../../palvix/partitions/storage/partitionCookieFlush.ts";
import { checkpointRootWindowState, flushPendingWindowStateChanges } from "../../rootWindow/windowState.ts";
import { getPersistableSnapshot } from "../../state/persistableState.ts";
import { persistValuesDurably } from "../../state/persistence.ts";
import { bootstrapState } from "../startup/bootstrap.ts";
import {
  isSystemSessionEnding,
  type QuitStep,
  SYSTEM_SESSION_FLUSH_TIMEOUT_MS,
  startSystemSessionDeadline,
} from "./quitBudget.ts";

const logger = createLogger("main");

/** Flushes that leave the app running normally, because another program may still cancel the OS shutdown. */
const reversibleFlushes: readonly QuitStep[] = [
  { name: "Cookie", run: () => flushActivePersistPartitionCookies({ force: true }) },
  { name: "Window-state", run: flushPendingWindowStateChanges },
];

let windowsSessionQueryFlushPromise: Promise<void> | undefined;

/** Handles OS logout and shutdown: quits without a confirmation and without relaunching. */
export function installSystemSessionHandlers(rootWindow: BrowserWindow): void {
  if (process.platform === "win32") {
    rootWindow.on("query-session-end", () => void flushForWindowsSessionQuery());
    rootWindow.on("session-end", () => shutDownWithSession());
  } else {
    // `powerMonitor` never emits 'shutdown' if that is its first listener, so add another one first.
    powerMonitor.once("resume", () => {});
    // Electron's type declarations omit the event argument.
    powerMonitor.on("shutdown", (event?: Electron.Event) => shutDownWithSession(event));
  }
}

function shutDownWithSession(delayableNotice?: Electron.Event): void {
  cancelPendingRelaunchForSystemShutdown();
  // The OS will not wait for the installer.
  releaseTerminalAction("update-install");
  // The claim fails only if a relaunch is already committed. That relaunch then exits the process.
  const ownsShutdown = claimTerminalAction("quit");
  if (isQuitPreparationComplete()) {
    if (ownsShutdown) finishQuit();
    return;
  }
  delayableNotice?.preventDefault();
  const isFirstNotice = !isSystemSessionEnding();
  markSystemSessionEnding();
  if (isFirstNotice) void prepareAndQuit();
}

async function prepareAndQuit(): Promise<void> {
  const scope = bootstrapState.didHandOff ? "[Main session-end]" : "[Main early session-end]";
  await prepareAppForQuit().catch((error) => logger.error(`${scope} Quit preparation failed:`, error));
  releaseTerminalAction("update-install");
  if (claimTerminalAction("quit")) finishQuit();
}

function markSystemSessionEnding(): void {
  if (process.platform === "win32") {
    // Windows may kill the process as soon as the event handler returns, and Chromium deletes the incomplete files
    // on another thread. So this comes first.
    cancelDownloadsForShutdown();
    checkpointState();
  }
  startSystemSessionDeadline();
}

/** Saves state synchronously, because Windows may kill the process as soon as the event handler returns. */
function checkpointState(): void {
  if (!bootstrapState.didHydratePersistedState) return;
  try {
    checkpointRootWindowState();
    persistValuesDurably(getPersistableSnapshot());
  } catch (error) {
    logger.error("[Main session-end] Synchronous state checkpoint failed:", error);
  }
}

/** Handles 'query-session-end', which Windows may send several times. Never blocks the shutdown. */
function flushForWindowsSessionQuery(): Promise<void> {
  checkpointState();
  windowsSessionQueryFlushPromise ??= flushReversibly().finally(() => {
    windowsSessionQueryFlushPromise = undefined;
  });
  return windowsSessionQueryFlushPromise;
}

async function flushReversibly(): Promise<void> {
  const flushes = reversibleFlushes.map(({ name, run }) =>
    Promise.try(run).catch((error) => logger.error(`[Main query-session-end] ${name} flush failed:`, error)),
  );
  const tooSlow = `[Main query-session-end] Reversible persistence flush exceeded ${SYSTEM_SESSION_FLUSH_TIMEOUT_MS}ms`;
  await withPromiseTimeout(Promise.all(flushes), SYSTEM_SESSION_FLUSH_TIMEOUT_MS, tooSlow).catch(() =>
    logger.warn(tooSlow),
  );
}
