import { useEffect, useEffectEvent } from "react";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { notifierServedWorkspacesAtom } from "../../../state/live/servedWorkspaces.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";

const ONLINE_RETRY_MIN_DELAY_MS = 300;
const ONLINE_RETRY_MAX_DELAY_MS = 1500;

interface OnlineRetryOptions {
  readonly serverId: string;
  readonly isFailed: boolean;
  /** True if the view is the visible one. */
  readonly isSelected: boolean;
  onRetry(): void;
}

/**
 * Retries a failed page on the 'online' event, and when the workspace's notifier can connect again: immediately if
 * the page is visible, otherwise after a random delay so that hidden pages do not all reload at once.
 */
export function useOnlineRetry({ serverId, isFailed, isSelected, onRetry }: OnlineRetryOptions): void {
  const retry = useEffectEvent(onRetry);
  const isOnScreen = useEffectEvent(() => isSelected);

  useEffect(() => {
    if (!isFailed) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const retryNow = () => {
      clearTimeout(timer);
      timer = undefined;
      retry();
    };
    const onOnline = () => {
      if (isOnScreen()) retryNow();
      else timer ??= setTimeout(retryNow, getRandomDelay());
    };
    return combineUndos(listenToWindow("online", onOnline), onServedAgain(serverId, onOnline), () =>
      clearTimeout(timer),
    );
  }, [isFailed, serverId]);
}

/** Without this, a page would stay failed after a network that is up but leads nowhere, such as a hotel's. */
function onServedAgain(serverId: string, listener: () => void): Undo {
  const isServed = () => desktopStore.get(notifierServedWorkspacesAtom).includes(serverId);
  let wasServed = isServed();
  return desktopStore.sub(notifierServedWorkspacesAtom, () => {
    const hasReturned = isServed() && !wasServed;
    wasServed = isServed();
    if (hasReturned) listener();
  });
}

function getRandomDelay(): number {
  const [random = 0] = crypto.getRandomValues(new Uint32Array(1));
  const range = ONLINE_RETRY_MAX_DELAY_MS - ONLINE_RETRY_MIN_DELAY_MS;
  return ONLINE_RETRY_MIN_DELAY_MS + (random / 0xffff_ffff) * range;
}
