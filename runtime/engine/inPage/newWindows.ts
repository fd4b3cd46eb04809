import { ask } from "./syncRequest.ts";
import type { Disposition } from "./worldSettings.ts";

const ownOpen = window.open.bind(window);
const namedWindows = new Map<string, WindowProxy>();
const OWN_TARGETS = ["_self", "_parent", "_top"];

/** Has the main process decide on a new window before the browser makes one. */
export function guardNewWindows(): void {
  window.open = (url = "", target = "_blank", features = "") => {
    if (isPresent(target)) return ownOpen(url, target, features);
    const disposition = features ? "new-window" : "foreground-tab";
    return open(String(url), target, features, disposition);
  };
  // At the window, after every listener of the page has had the chance to take the click.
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
  // As a window of its own: a tab beside this page would cover it in the browser's eyes.
  const opened = allowed === null ? null : ownOpen(allowed, target, features ? `${features},popup` : "popup");
  if (opened && target !== "_blank") namedWindows.set(target, opened);
  return opened;
}

/** Whether the name leads to a frame or window that is there, which then only goes to another address. */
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
