import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import type { WorkspaceViewEvent } from "../../../ipc/workspaceViewEvent.shared.ts";
import { combineUndos } from "../../../lang/undo.shared.ts";
import {
  activateView,
  hideWorkspaceViews,
  type MountRequest,
  measurePlaceholder,
  mountView,
  trackPlaceholder,
} from "./viewRequests.ts";
import { subscribeWorkspaceViewEvents } from "./workspaceViewEventBus.ts";

export interface WorkspaceViewTabOptions {
  readonly serverId: string;
  readonly serverUrl: string;
  readonly tabId: string;
  readonly partition: string;
  /** The initial URL. Changing it does not navigate an existing view. */
  readonly url: string;
  readonly isActive: boolean;
  /** Hides all views. They cover the root page, so its error screen is only visible without them. */
  readonly forceHidden: boolean;
  readonly placeholderRef: RefObject<HTMLElement | null>;
  onEvent(event: WorkspaceViewEvent): void;
  onMountError(): void;
}

/**
 * A hosted page is not in this DOM: it is a `WebContentsView` that the main process places over the root
 * page. This hook ties one view to the component's lifetime and, while it is active, aligns it with its
 * placeholder. Returns a function that mounts the view again.
 */
export function useWorkspaceViewTab(options: WorkspaceViewTabOptions): () => void {
  const { serverId, tabId, isActive, forceHidden, placeholderRef } = options;
  const [isMounted, setMounted] = useState(false);
  const [generation, setGeneration] = useState(0);
  const remount = () => setGeneration((current) => current + 1);

  const receive = useEffectEvent((event: WorkspaceViewEvent) => {
    if (event.event === "discarded") remount();
    options.onEvent(event);
  });
  // Subscribe before mounting: a view that was mounted early replays its past events on mount.
  useEffect(() => subscribeWorkspaceViewEvents(serverId, tabId, receive), [serverId, tabId]);

  const describeMount = useEffectEvent((): MountRequest => {
    const { serverUrl, partition, url } = options;
    const initialBounds = measurePlaceholder(placeholderRef.current);
    return {
      serverId,
      serverUrl,
      tabId,
      partition,
      url,
      ...(initialBounds && { initialBounds }),
      ...(isActive && { activate: true }),
    };
  });
  const onMountError = useEffectEvent(options.onMountError);
  useEffect(() => {
    const onMounted = () => setMounted(true);
    const unmount = mountView({ serverId, tabId }, { generation, describeMount, onMounted, onMountError });
    return combineUndos(unmount, () => setMounted(false));
  }, [serverId, tabId, generation]);

  // A layout effect, so that activation is requested before anything forces a layout of this page.
  useLayoutEffect(() => {
    if (!isMounted || !isActive || !placeholderRef.current) return;
    const view = { serverId, tabId };
    return combineUndos(activateView(view), trackPlaceholder(view, placeholderRef.current));
  }, [isMounted, isActive, serverId, tabId, placeholderRef]);

  useEffect(() => {
    if (forceHidden) hideWorkspaceViews();
  }, [forceHidden]);

  return remount;
}
