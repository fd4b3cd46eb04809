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
  /** What the view loads when it is created; a view that exists keeps what it shows. */
  readonly url: string;
  readonly isActive: boolean;
  /** Views lie over this page: what it draws in their place can be seen only when all are out of the way. */
  readonly forceHidden: boolean;
  /** Raised to create the view afresh. */
  readonly mountRetryGeneration: number;
  readonly placeholderRef: RefObject<HTMLElement | null>;
  onEvent(event: WorkspaceViewEvent): void;
  onMountError(): void;
}

/**
 * The workspace's page isn't part of this one: the main process lays it over the window. This keeps one such
 * view alive as long as its component, and, while it is the active one, exactly over its placeholder.
 */
export function useWorkspaceViewTab(options: WorkspaceViewTabOptions): void {
  const { serverId, tabId, isActive, forceHidden, mountRetryGeneration, placeholderRef } = options;
  const [isMounted, setMounted] = useState(false);
  const [discardCount, setDiscardCount] = useState(0);

  const receive = useEffectEvent((event: WorkspaceViewEvent) => {
    if (event.event === "discarded") setDiscardCount((count) => count + 1);
    options.onEvent(event);
  });
  // Before the mount: a view that was mounted ahead of this page tells all that it has been through at once.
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
    const generation = { discard: discardCount, mountRetry: mountRetryGeneration };
    const onMounted = () => setMounted(true);
    const unmount = mountView({ serverId, tabId }, { generation, describeMount, onMounted, onMountError });
    return combineUndos(unmount, () => setMounted(false));
  }, [serverId, tabId, discardCount, mountRetryGeneration]);

  // The view is what the person waits for: it is asked for before anything makes this page lay itself out.
  useLayoutEffect(() => {
    if (!isMounted || !isActive || !placeholderRef.current) return;
    const view = { serverId, tabId };
    return combineUndos(activateView(view), trackPlaceholder(view, placeholderRef.current));
  }, [isMounted, isActive, serverId, tabId, placeholderRef]);

  useEffect(() => {
    if (forceHidden) hideWorkspaceViews();
  }, [forceHidden]);
}
