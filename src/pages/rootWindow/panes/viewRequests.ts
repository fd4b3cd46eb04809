import type { DesktopIpcArgs } from "../../../ipc/contracts.shared.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";

/*
 * IPC requests that mount, activate and position a view. Replies that arrive after cancellation are ignored.
 */

const logger = createLogger("ui/workspaceView");

const MAX_MOUNT_ATTEMPTS = 3;
const MOUNT_RETRY_DELAY_MS = 250;
const MAX_ACTIVATION_REPEATS = 7;
const FIRST_ACTIVATION_DELAY_MS = 16;

export type MountRequest = DesktopIpcArgs<"wcv/mount">[0];

interface Mounting {
  /** Only used for logging. */
  readonly generation: number;
  /** Called again for each attempt. */
  describeMount(): MountRequest;
  onMounted(): void;
  onMountError(): void;
}

export function mountView(view: ViewIdentity, mounting: Mounting): Undo {
  let isCancelled = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const attempt = async (count: number) => {
    try {
      if (!(await invokeMain("wcv/mount", mounting.describeMount())))
        throw new Error("The mount was refused");
      if (!isCancelled) mounting.onMounted();
    } catch (error) {
      if (isCancelled) return;
      if (count < MAX_MOUNT_ATTEMPTS) {
        timer = setTimeout(attempt, MOUNT_RETRY_DELAY_MS * count, count + 1);
        return;
      }
      logger.error("[wcv] mount failed after retries", { ...view, generation: mounting.generation }, error);
      mounting.onMountError();
    }
  };
  void attempt(1);
  return () => {
    isCancelled = true;
    clearTimeout(timer);
    invokeMain("wcv/unmount", view).catch((error) => logger.warn("[wcv] unmount failed", error));
  };
}

/**
 * Retries with backoff, because "wcv/set-active" returns false until the selection reaches the main process.
 */
export function activateView(view: ViewIdentity): Undo {
  let isCancelled = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const request = async (repeats: number) => {
    try {
      const isShown = await invokeMain("wcv/set-active", view);
      if (isCancelled) return;
      if (isShown) await invokeMain("wcv/focus", view);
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

/** Also signals to the launch splash that there is no workspace page to wait for. */
export function hideWorkspaceViews(): void {
  invokeMain("wcv/hide-all").catch((error) => logger.warn("[wcv] hide-all request failed", error));
}

export function measurePlaceholder(placeholder: HTMLElement | null): MountRequest["initialBounds"] {
  if (!placeholder) return undefined;
  const { left: x, top: y, width, height } = placeholder.getBoundingClientRect();
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

/**
 * Sends the placeholder's bounds immediately and again on the next frame. After that, sends them only when
 * they change, at most once per frame.
 */
export function trackPlaceholder(view: ViewIdentity, placeholder: HTMLElement): Undo {
  let sent = "";
  let frame = 0;
  const push = () => {
    frame = 0;
    const bounds = measurePlaceholder(placeholder);
    const key = JSON.stringify(bounds);
    if (!bounds || key === sent) return;
    sent = key;
    invokeMain("wcv/set-bounds", { ...view, bounds }).catch((error) => {
      if (sent === key) sent = "";
      logger.warn("[wcv] bounds update failed", error);
    });
  };
  const schedule = () => {
    frame ||= requestAnimationFrame(push);
  };
  push();
  sent = "";
  schedule();

  const observer = new ResizeObserver(schedule);
  observer.observe(placeholder);
  const listening = new AbortController();
  addEventListener("resize", schedule, { signal: listening.signal });
  addEventListener("scroll", schedule, { signal: listening.signal, capture: true });
  return () => {
    cancelAnimationFrame(frame);
    observer.disconnect();
    listening.abort();
  };
}
