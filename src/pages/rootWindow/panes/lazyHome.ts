import { useEffect, useState, useSyncExternalStore } from "react";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { combineUndos } from "../../../lang/undo.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";
import { notifierServedWorkspacesAtom } from "../../../state/live/servedWorkspaces.shared.ts";
import { workspaceLifecycleAtom } from "../../../state/settings/workspaceSettings.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { useIsOnline } from "../../kit/useIsOnline.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";
import { hasSurvived } from "./survivingViews.ts";
import { createTimedGate } from "./timedGate.ts";
import { createViewDiscardScheduler } from "./viewDiscardScheduler.ts";

const logger = createLogger("ui/workspaceView");

/** The time that notifiers get to take over, after start-up and after the network comes back. */
const LAZY_HOME_START_WINDOW_MS = 20_000;

const LAZY_HOME_DISCARD_SCHEDULER = createViewDiscardScheduler({
  maxWarmViews: 2,
  idleMs: 10 * MS_PER_MINUTE,
  retryMs: MS_PER_MINUTE,
});

const startWindow = createTimedGate(LAZY_HOME_START_WINDOW_MS);

// Listens in the capture phase, so that the window has restarted before `useIsOnline` reports the change.
function subscribeToStartWindow(notify: () => void) {
  const restart = () => startWindow.restart();
  return combineUndos(startWindow.subscribe(notify), listenToWindow("online", restart, { capture: true }));
}

interface LazyHomeOptions {
  readonly serverId: string;
  readonly isSelected: boolean;
}

/**
 * Decides whether a background workspace's home view must stay unloaded. While a notifier serves the
 * workspace, its home loads only when opened and is discarded when idle. Otherwise only the home can deliver
 * badges and notifications, so it loads after the start window and stays.
 */
export function useLazyHome({ serverId, isSelected }: LazyHomeOptions) {
  const isLazy = useAtomValue(workspaceLifecycleAtom) !== "always-live" && !isSelected;
  const isServed = useAtomValue(notifierServedWorkspacesAtom).includes(serverId);
  const hasWindowElapsed = useSyncExternalStore(subscribeToStartWindow, startWindow.isOpen);
  const isOnline = useIsOnline();
  const [home, setHome] = useState<"unloaded" | "loaded" | "discarded">(() =>
    hasSurvived({ serverId, tabId: HOME_TAB_ID }) ? "loaded" : "unloaded",
  );

  const mayLoad = isServed ? home === "loaded" : home !== "unloaded" || (hasWindowElapsed && isOnline);
  const isHeldBack = isLazy && !mayLoad;
  if (!isHeldBack && home !== "loaded") setHome("loaded");

  const isIdle = isLazy && isServed && !isHeldBack;
  useEffect(() => {
    if (!isIdle) return;
    return LAZY_HOME_DISCARD_SCHEDULER.register(serverId, {
      requestDiscard: () => invokeMain("wcv/discard-if-safe", { serverId, tabId: HOME_TAB_ID }),
      onDiscarded: () => setHome("discarded"),
      onError: (error) => logger.warn("[wcv] lazy home discard request failed", { serverId }, error),
    });
  }, [isIdle, serverId]);

  return { isHeldBack, onDiscarded: () => setHome("discarded") };
}
