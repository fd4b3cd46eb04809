import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { createLogger } from "../../logging/logger.shared.ts";
import { invokeMain } from "./invokeMain.ts";

const logger = createLogger("ui/workspaceView");

const MAX_MOUNT_ATTEMPTS = 3;
const MOUNT_RETRY_DELAY_MS = 250;
const MAX_ACTIVATION_REPEATS = 7;
const FIRST_ACTIVATION_DELAY_MS = 16;

export interface WorkspaceViewPlace {
  readonly serverId: string;
  readonly serverUrl: string;
  readonly tabId: string;
  readonly partition: string;
  /** What the view loads when it is created; a view that exists keeps what it shows. */
  readonly url: string;
  readonly isActive: boolean;
  /** Raised to create the view afresh. */
  readonly generation: number;
  readonly placeholder: RefObject<HTMLElement | null>;
  onMountError(): void;
}

/**
 * The workspace's page isn't part of this one: the main process lays it over the window. This keeps one such
 * view alive, and, while it is the active one, exactly over its placeholder.
 */
export function useWorkspaceView(place: WorkspaceViewPlace): void {
  const { serverId, tabId, isActive, generation, placeholder } = place;
  const [isMounted, setMounted] = useState(false);

  const mount = useEffectEvent(() => {
    const { serverUrl, partition, url } = place;
    const initialBounds = measure(placeholder.current);
    return invokeMain("wcv/mount", {
      serverId,
      serverUrl,
      tabId,
      partition,
      url,
      ...(initialBounds && { initialBounds }),
    });
  });
  const onMountError = useEffectEvent(place.onMountError);

  useEffect(() => {
    // Only a change of these makes another view; the generation is read by nobody.
    void generation;
    let isCancelled = false;
    let retry: ReturnType<typeof setTimeout> | undefined;
    const attempt = async (count: number) => {
      const result = await mount().catch((error: unknown) => error);
      if (isCancelled) return;
      if (result && !(result instanceof Error)) {
        setMounted(true);
      } else if (count < MAX_MOUNT_ATTEMPTS) {
        retry = setTimeout(attempt, MOUNT_RETRY_DELAY_MS * count, count + 1);
      } else {
        logger.error("[wcv] mount failed after retries", { serverId, tabId }, result);
        onMountError();
      }
    };
    void attempt(1);
    return () => {
      isCancelled = true;
      clearTimeout(retry);
      setMounted(false);
      invokeMain("wcv/unmount", { serverId, tabId }).catch((error) =>
        logger.warn("[wcv] unmount failed", error),
      );
    };
  }, [serverId, tabId, generation]);

  useEffect(() => {
    if (!isMounted || !isActive) return;
    const stopActivating = activate(serverId, tabId);
    const stopTracking = trackPlaceholder(serverId, tabId, placeholder.current);
    return () => {
      stopActivating();
      stopTracking();
    };
  }, [isMounted, isActive, serverId, tabId, placeholder]);
}

export function hideWorkspaceViews(): void {
  invokeMain("wcv/hide-all").catch((error) => logger.warn("[wcv] hide-all request failed", error));
}

function measure(element: HTMLElement | null) {
  if (!element) return undefined;
  const { left: x, top: y, width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

/** The selection may reach the main process after this call: until then it answers false. */
function activate(serverId: string, tabId: string): () => void {
  let isCancelled = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const request = async (repeats: number) => {
    try {
      const isShown = await invokeMain("wcv/set-active", { serverId, tabId });
      if (isCancelled) return;
      if (isShown) await invokeMain("wcv/focus", { serverId, tabId });
      else if (repeats < MAX_ACTIVATION_REPEATS) {
        timer = setTimeout(request, FIRST_ACTIVATION_DELAY_MS * 2 ** repeats, repeats + 1);
      }
    } catch (error) {
      if (!isCancelled) logger.warn("[wcv] activation request failed", error);
    }
  };
  void request(0);
  return () => {
    isCancelled = true;
    clearTimeout(timer);
  };
}

/** At most one message a frame, and only for a place that changed. */
function trackPlaceholder(serverId: string, tabId: string, element: HTMLElement | null): () => void {
  if (!element) return () => {};
  let sent = "";
  let frame = 0;
  const push = () => {
    frame = 0;
    const bounds = measure(element);
    const key = JSON.stringify(bounds);
    if (!bounds || key === sent) return;
    sent = key;
    invokeMain("wcv/set-bounds", { serverId, tabId, bounds }).catch((error) => {
      if (sent === key) sent = "";
      logger.warn("[wcv] bounds update failed", error);
    });
  };
  const schedule = () => {
    frame ||= requestAnimationFrame(push);
  };
  push();
  const observer = new ResizeObserver(schedule);
  observer.observe(element);
  addEventListener("resize", schedule);
  return () => {
    cancelAnimationFrame(frame);
    observer.disconnect();
    removeEventListener("resize", schedule);
  };
}
