import { useEffect, useEffectEvent } from "react";

const ONLINE_RETRY_MIN_DELAY_MS = 300;
const ONLINE_RETRY_MAX_DELAY_MS = 1500;

interface OnlineRetryOptions {
  readonly isFailed: boolean;
  /** The view is the one on screen. */
  readonly isSelected: boolean;
  onRetry(): void;
}

/** When the network is back, the failed page on screen is tried at once; the others after it, and not all together. */
export function useOnlineRetry({ isFailed, isSelected, onRetry }: OnlineRetryOptions): void {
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
      else timer ??= setTimeout(retryNow, drawDelay());
    };
    addEventListener("online", onOnline);
    return () => {
      removeEventListener("online", onOnline);
      clearTimeout(timer);
    };
  }, [isFailed]);
}

function drawDelay(): number {
  const [random = 0] = crypto.getRandomValues(new Uint32Array(1));
  const range = ONLINE_RETRY_MAX_DELAY_MS - ONLINE_RETRY_MIN_DELAY_MS;
  return ONLINE_RETRY_MIN_DELAY_MS + (random / 0xffff_ffff) * range;
}
