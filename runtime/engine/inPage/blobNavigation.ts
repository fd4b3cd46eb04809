import { report } from "./reportSender.ts";
import { ask } from "./syncRequest.ts";
import { settings } from "./worldSettings.ts";

/**
 * Makes a main-frame navigation to a `blob:` URL preventable. Other navigations are stopped at their network
 * request, but this one makes none.
 */
export function guardBlobNavigation(): void {
  if (window.top === window) guardOwnNavigation();
  else holdNavigationFromFrame();
}

function guardOwnNavigation(): void {
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (!url.startsWith("blob:") || sameDocument || event.downloadRequest !== null) return;
    if (!ask<boolean>({ type: "blobNavigation", url })) event.preventDefault();
  });
}

/**
 * The top document gets no 'navigate' event when a frame of another origin navigates it. A frame that has made
 * a `blob:` URL therefore blocks the navigating task until the main process has decided. To refuse, it starts
 * another navigation in the same task, which replaces the first one before Chromium can commit it.
 */
function holdNavigationFromFrame(): void {
  let isRefusing = false;
  const decide = () => {
    const marker = `${Math.random()}`;
    report({ type: "marker", marker });
    if (ask<boolean>({ type: "frameNavigation", marker })) return;
    isRefusing = true;
    try {
      top!.location = settings.refused;
    } finally {
      isRefusing = false;
    }
  };
  const hold = (event: Event) => {
    // If no script of this frame is running, the microtask runs inside the listener's call. Then this frame is
    // not the one that navigates, and Chromium would block the question.
    if (!isRefusing) queueMicrotask(() => window.event !== event && decide());
  };
  // A link navigates from native code, where the microtask would run during 'beforeunload' and could not block.
  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href.startsWith("blob:") || link.hasAttribute("download")) return;
    if (!["_top", "_parent"].includes(link.target)) return;
    event.preventDefault();
    window.open(link.href, link.target);
  };
  const { createObjectURL } = URL;
  URL.createObjectURL = (object) => {
    window.addEventListener("beforeunload", hold);
    window.addEventListener("click", followLink);
    return createObjectURL(object);
  };
}
