import { contextBridge, webFrame } from "electron";
import { loadingError } from "../../i18n/en/loadingError.shared.ts";
import { sendReport } from "../../ipc/mainMessages.bridge.ts";
import { MAX_PAGE_LEAVING_URL_LENGTH, PAGE_LEAVING_CHANNEL } from "../../ipc/pageLeaving.shared.ts";
import { invokeValidated } from "../../ipc/workspaceCalls.bridge.ts";
import { getWorkspaceServerUrl } from "./serverUrl.bridge.ts";

/* Small adjustments that fit a hosted page into the application without any call from the page. */

/** Windows renders text thinner than macOS does on low-density screens. The web app reads these properties. */
const WINDOWS_STYLES = `
@media (max-resolution: 1.99dppx) {
  :root { --font-weight-normal: 440; --font-weight-medium: 540; --font-weight-semibold: 640; }
}
:root[data-zorbel-shell="desktop"] { --dim-header-height: 2.5rem; }
`;

/** In Electron, `window.close()` would destroy the tab's view. */
export function protectWorkspaceCloseBoundary(): void {
  contextBridge.executeInMainWorld({
    func: () => {
      Object.defineProperty(window, "close", { value: () => {}, writable: false, configurable: false });
    },
  });
}

/** Takes over the retry button of the web app's boot failure screen, so that stale caches are cleared. */
export function installBootRetryHandler(): void {
  const retry = async (event: MouseEvent) => {
    const control = event.target instanceof Element && event.target.closest("#zorbel-boot-retry");
    if (!control) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (control instanceof HTMLButtonElement) {
      control.disabled = true;
      control.textContent = loadingError.retrying;
    }
    const recovery = invokeValidated("server-view/recover-workspace-boot", getWorkspaceServerUrl());
    if (!(await recovery.catch(() => false))) location.reload();
  };
  document.addEventListener("click", retry, true);
}

export function insertWindowsWorkspaceStyles(): void {
  if (process.platform === "win32") webFrame.insertCSS(WINDOWS_STYLES);
}

/** Lets the main process repeat a navigation after it has asked the user about unsaved work. */
export function reportPageLeaving(): void {
  navigation.addEventListener("navigate", ({ destination, formData }) => {
    if (destination.sameDocument) return;
    // Form data can't be replayed later. An overlong URL would make the main process drop the whole report.
    const isRepeatable = !formData && destination.url.length <= MAX_PAGE_LEAVING_URL_LENGTH;
    sendReport(PAGE_LEAVING_CHANNEL, isRepeatable ? destination.url : null);
  });
}
