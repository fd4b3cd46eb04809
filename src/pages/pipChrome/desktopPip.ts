import type { PipLayout } from "../../calls/pictureInPicture/pipProtocol.shared.ts";

export type DragPhase = "start" | "move" | "end";

interface LayoutReply {
  readonly success: boolean;
  readonly layout: PipLayout;
}

/** Exposed by the bridge script. */
export interface DesktopPip {
  getState(): Promise<LayoutReply>;
  toggleLayout(): Promise<LayoutReply>;
  minimize(): Promise<unknown>;
  expand(): Promise<unknown>;
  dragWindow(phase: DragPhase): Promise<void>;
}

declare global {
  interface Window {
    readonly DesktopPip?: Partial<DesktopPip>;
  }
}

/** Returns undefined if the call fails, or if the bridge script does not offer it. */
export async function callDesktop<Result>(
  action: string,
  call: (desktop: Partial<DesktopPip>) => Promise<Result> | undefined,
  onFailure?: () => void,
): Promise<Result | undefined> {
  try {
    return await call(window.DesktopPip ?? {});
  } catch (error) {
    // Without the message, which may contain URLs.
    console.warn(`[serverView] Failed to ${action}`, error instanceof Error ? error.name : "Error");
    onFailure?.();
    return undefined;
  }
}
