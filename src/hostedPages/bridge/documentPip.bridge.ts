import type { PipLayout } from "../../calls/pictureInPicture/pipProtocol.shared.ts";

/*
 * Gives hosted pages the standard Document Picture-in-Picture interface, which Electron does not have. Electron
 * runs the source text of these functions in the main world, so each can use nothing else of this file.
 */

type Size = { readonly width: number; readonly height: number };

interface PageGlobals {
  readonly DesktopPipOpener?: { authorizeWindowOpen(): Promise<boolean> };
  readonly __desktopOpenPipWindow?: (features: string) => Window | undefined;
  __desktopPipPolyfillInstalled?: boolean;
  __desktopAutoPipVisibilityInstalled?: boolean;
}

declare global {
  interface Window extends PageGlobals {}
}

/** Keeps the window's own `open`, which the page's scripts may replace. */
export function installPipOpenBoundaryInMainWorld(): void {
  if (Object.hasOwn(window, "__desktopOpenPipWindow")) return;
  const open = window.open.bind(window);
  Object.defineProperty(window, "__desktopOpenPipWindow", {
    value(features: string) {
      const opened = open("about:blank", "_blank", features);
      if (!opened) return undefined;
      opened.name = "__desktop_pip_window__";
      return opened;
    },
  });
}

export function installDocumentPipPolyfill(sizes: Readonly<Record<PipLayout, Size>>): void {
  if (window.__desktopPipPolyfillInstalled) return;
  const openPipWindow = window.__desktopOpenPipWindow;
  const [checkIntervalMs, maxChecks] = [16, 50];

  function fitIntoLayout(width: number, height: number): Size {
    const box = height > width ? sizes.vertical : sizes.horizontal;
    const scale = Math.min(box.width / width, box.height / height, 1);
    return { width: Math.round(width * scale), height: Math.round(height * scale) };
  }

  function hasHead(opened: Window): boolean {
    try {
      return Boolean(opened.document.head);
    } catch {
      return false;
    }
  }

  async function untilDocumentReady(opened: Window): Promise<void> {
    for (let check = 1; check <= maxChecks; check += 1) {
      if (opened.closed) throw new Error("PiP window was closed");
      if (hasHead(opened)) return;
      await new Promise((resolve) => setTimeout(resolve, checkIntervalMs));
    }
    opened.close();
    throw new Error("Timed out waiting for PiP window DOM");
  }

  class DocumentPictureInPicture extends EventTarget {
    window: Window | null = null;

    async requestWindow(options?: Partial<Size>): Promise<Window> {
      const { width, height } = fitIntoLayout(
        options?.width || sizes.horizontal.width,
        options?.height || sizes.horizontal.height,
      );
      if (this.window && !this.window.closed) {
        try {
          this.window.resizeTo(width, height);
          this.window.focus();
          return this.window;
        } catch {
          // The window could not be reused, so open another one below.
        }
      }
      if (!(await window.DesktopPipOpener?.authorizeWindowOpen())) {
        throw new Error("PiP window request was not authorized");
      }
      if (!openPipWindow) throw new Error("Native PiP open boundary is unavailable");
      const opened = openPipWindow(`width=${width},height=${height}`);
      if (!opened) throw new Error("Failed to open PiP window");
      await untilDocumentReady(opened);
      this.#enter(opened);
      return opened;
    }

    #enter(opened: Window): void {
      this.window = opened;
      this.dispatchEvent(new Event("enter"));
      // Not on 'beforeunload', which also precedes a navigation that the main process then cancels.
      opened.addEventListener(
        "pagehide",
        () => {
          if (this.window !== opened) return;
          this.window = null;
          this.dispatchEvent(new Event("leave"));
        },
        { once: true },
      );
    }
  }

  Object.defineProperty(window, "documentPictureInPicture", {
    value: new DocumentPictureInPicture(),
    writable: true,
    enumerable: true,
    configurable: true,
  });
  window.__desktopPipPolyfillInstalled = true;
}

/**
 * Lets the page know when the user leaves its tab. `document.visibilityState` would not: an active call keeps
 * its page visible to Chromium.
 */
export function installWorkspaceVisibilityInMainWorld(): void {
  if (window.__desktopAutoPipVisibilityInstalled) return;
  let state = document.visibilityState === "hidden" ? "hidden" : "visible";
  Object.defineProperty(window, "__desktopWorkspaceVisibility", { get: () => state });
  Object.defineProperty(window, "__desktopSetAutoPipVisibility", {
    value(next: string) {
      if (next === state || (next !== "visible" && next !== "hidden")) return;
      state = next;
      document.dispatchEvent(new CustomEvent("zorbel:workspace-visibility", { detail: { state } }));
    },
  });
  window.__desktopAutoPipVisibilityInstalled = true;
}
