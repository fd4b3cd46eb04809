import { ask } from "./syncRequest.ts";
import type { NewWindow } from "./worldSettings.ts";

const ownOpen = window.open.bind(window);
const namedWindows = new Map<string, WindowProxy>();
const OWN_TARGETS = ["_self", "_parent", "_top"];

type OpenRequest = Omit<NewWindow, "frameName" | "referrer"> & {
  readonly target: string;
  readonly hidesReferrer: boolean;
};

/** Intercepts `window.open`, links and forms, so that the window-open handler runs before a window opens. */
export function guardNewWindows(): void {
  window.open = (url = "", name = "", features = "") => {
    const target = name || "_blank";
    if (isPresent(target)) return ownOpen(url, target, features);
    const disposition = features ? "new-window" : "foreground-tab";
    const hidesReferrer = /\bnoreferrer\b/i.test(features);
    return open({ url: String(url), target, features, disposition, hidesReferrer }, features);
  };
  // Listen on `window`, so that the page's listeners on elements can call `preventDefault()` first.
  window.addEventListener("click", followLink);
  window.addEventListener("auxclick", followLink);
  window.addEventListener("submit", (event) => {
    if (event.defaultPrevented || maySubmit(event.target as HTMLFormElement, event.submitter)) return;
    event.preventDefault();
  });

  // The events of a detached link never reach `window`, and `submit()` dispatches none.
  const { click } = HTMLElement.prototype;
  HTMLElement.prototype.click = function () {
    if (!this.isConnected) this.addEventListener("click", followLink, { once: true });
    click.call(this);
  };
  const { submit } = HTMLFormElement.prototype;
  HTMLFormElement.prototype.submit = function () {
    if (maySubmit(this, null)) submit.call(this);
  };
}

/** Returns the URL to open, or null if the handler denies the window. */
function askHandler({ url, target, hidesReferrer, ...request }: OpenRequest): string | null {
  return ask<string | null>({
    type: "open",
    ...request,
    url: url === "" ? "about:blank" : new URL(url, document.baseURI).href,
    frameName: target === "_blank" ? "" : target,
    referrer: hidesReferrer ? "" : location.href,
  });
}

function open(request: OpenRequest, features: string): WindowProxy | null {
  const { target } = request;
  const allowed = askHandler(request);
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

function resolveTarget(target: string | null): string {
  return target || document.querySelector("base")?.target || "_self";
}

function followLink(event: MouseEvent): void {
  const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== "");
  if (event.defaultPrevented || event.button > 1 || !(link instanceof HTMLAnchorElement)) return;
  const inBackground = event.button === 1 || event.ctrlKey || event.metaKey;
  const target = inBackground || event.shiftKey ? "_blank" : resolveTarget(link.target);
  if (isPresent(target) || link.hasAttribute("download")) return;

  event.preventDefault();
  const disposition = inBackground ? "background-tab" : event.shiftKey ? "new-window" : "foreground-tab";
  const hidesReferrer = link.relList.contains("noreferrer") || link.referrerPolicy === "no-referrer";
  // The handler sees no features for a link, whatever its `rel` says.
  const request = { url: link.href, target, features: "", disposition, hidesReferrer } as const;
  open(request, hasOpener(link, target) ? "" : "noopener");
}

function hasOpener({ relList }: HTMLAnchorElement, target: string): boolean {
  if (relList.contains("noopener") || relList.contains("noreferrer")) return false;
  return target.toLowerCase() !== "_blank" || relList.contains("opener");
}

/** Asks the handler about a form that targets a new window. Chromium opens that window itself. */
function maySubmit(form: HTMLFormElement, submitter: HTMLElement | null): boolean {
  // Attributes, because a field named "action" or "target" shadows the form's property.
  const read = (name: string) => submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name);
  const target = resolveTarget(read("target"));
  const method = read("method")?.toLowerCase();
  if (isPresent(target) || method === "dialog") return true;

  const entries = [...new FormData(form, submitter)];
  const fields = new URLSearchParams(
    entries.map(([name, value]) => [name, typeof value === "string" ? value : value.name]),
  ).toString();
  const url = new URL(read("action") ?? "", document.baseURI);
  if (method !== "post") url.search = fields;
  const allowed = askHandler({
    url: url.href,
    target,
    features: "",
    disposition: "foreground-tab",
    hidesReferrer: form.relList.contains("noreferrer"),
    ...(method === "post" && { postedFields: fields }),
  });
  return allowed !== null;
}
