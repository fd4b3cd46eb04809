/*
 * Registers a tab's view with a shared discard scheduler while the view is mounted but inactive.
 * The scheduler's requests go to the main process, and a discard is reported back through
 * `onDiscarded`.
 */
import { useEffect, useEffectEvent } from "react";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { buildViewKey, type ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { createViewDiscardScheduler } from "./viewDiscardScheduler.ts";

const logger = createLogger("ui/workspaceView");

/** Shared by the tabs of all workspaces. */
const TAB_DISCARD_SCHEDULER = createViewDiscardScheduler({ maxWarmViews: 4, idleMs: 5 * MS_PER_MINUTE });

interface InactiveViewDiscardOptions extends ViewIdentity {
  readonly isMounted: boolean;
  readonly isActive: boolean;
  onDiscarded(): void;
}

/** Schedules an inactive tab's view for discarding. The main process decides whether that is safe. */
export function useInactiveViewDiscard(options: InactiveViewDiscardOptions): void {
  const { serverId, tabId, isMounted, isActive } = options;
  // Keeps the latest callback without making it a dependency, so a new function on each render
  // does not register the view again.
  const onDiscarded = useEffectEvent(options.onDiscarded);

  useEffect(() => {
    if (!isMounted || isActive) return;
    const view = { serverId, tabId };
    // The returned function serves as the effect's cleanup, which runs when the tab becomes
    // active, its view is unmounted or the component goes away.
    return TAB_DISCARD_SCHEDULER.register(buildViewKey(view), {
      requestDiscard: () => invokeMain("wcv/discard-if-safe", view),
      onDiscarded,
      onError: (error) => logger.warn("[wcv] inactive discard request failed", view, error),
    });
  }, [serverId, tabId, isMounted, isActive]);
}
