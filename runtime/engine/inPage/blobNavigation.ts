import { ask } from "./syncRequest.ts";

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
 * The top document gets no 'navigate' event when a frame of another origin navigates it, so the main process
 * has to stop that navigation after it has started. Chromium commits nothing until the starting task has
 * ended, so a frame that has made a `blob:` URL blocks that task until the main process has caught up.
 */
function holdNavigationFromFrame(): void {
  const hold = () => queueMicrotask(() => ask({ type: "catchUp" }));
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
