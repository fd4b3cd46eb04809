import { ask } from "./syncRequest.ts";
import type { Disposition } from "./worldSettings.ts";

const ownOpen = window.open.bind(window);
const namedWindows = new Map<string, WindowProxy>();
const OWN_TARGETS = ["_self", "_parent", "_top"];

/** Intercepts `window.open` and link clicks, so that the window-open handler runs before a window opens. */
export function guardNewWindows(): void {
  window.open = (url = "", target = "_blank", features = "") => {
    if (isPresent(target)) return ownOpen(url, target, features);
    const disposition = features ? "new-window" : "foreground-tab";
    return open(String(url), target, features, disposition);
  };
  // Listen on `window`, so that the page's listeners on elements can call `preventDefault()` first.
  window.addEventListener("click", followLink);
  window.addEventListener("auxclick", followLink);
}

function open(url: string, target: string, features: string, disposition: Disposition): WindowProxy | null {
  const address = url === "" ? "about:blank" : new URL(url, document.baseURI).href;
  const allowed = ask<string | null>({
    type: "open",
    url: address,
    frameName: target === "_blank" ? "" : target,
    features,
    disposition,
    referrer: location.href,
  });
  // Force a separate window: Chromium would treat this page as hidden behind a new tab.
  const opened = allowed === null ? null : ownOpen(allowed, target, features ? `${features},popup` : "popup");
  if (opened && target !== "_blank") namedWindows.set(target, opened);
  return opened;
}

/** True if `target` names an existing frame or window, which is then navigated instead of opened. */
function isPresent(target: string): boolean {
  if (OWN_TARGETS.includes(target)) return true;
  const named = (window as unknown as Record<string, Window | undefined>)[target];
  return namedWindows.get(target)?.closed === false || (typeof named === "object" && named.window === named);
}

function followLink(event: MouseEvent): void {
  const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== "");
  if (event.defaultPrevented || event.button > 1 || !(link instanceof HTMLAnchorElement)) return;
  const inBackground = event.button === 1 || event.ctrlKey || event.metaKey;
  const target = link.target || document.querySelector("base")?.target || "";
  const opensWindow = inBackground || event.shiftKey || (target !== "" && !isPresent(target));
  if (!opensWindow || link.hasAttribute("download")) return;

  event.preventDefault();
  const disposition = inBackground ? "background-tab" : event.shiftKey ? "new-window" : "foreground-tab";
  const keepsOpener = link.relList.contains("opener");
  open(
    link.href,
    inBackground || target === "" ? "_blank" : target,
    keepsOpener ? "" : "noopener",
    disposition,
  );
}
