/*
 * Listens for clicks in the capture phase and decides which links the main process opens in a new
 * tab. A link is taken over if it has a modifier or middle click, targets "_blank", or is not
 * HTTP; any other click stays with the page.
 */
import { HARD_DENIED_EXTERNAL_PROTOCOLS } from "../../ipc/schemas.shared.ts";
import { invokeValidated } from "../../ipc/workspaceCalls.bridge.ts";
import { isHttpUrl, tryParseUrl } from "../../lang/urls.shared.ts";
import { logger } from "./bridgeLog.bridge.ts";

const MAIN_BUTTON = 0;
const MIDDLE_BUTTON = 1;

/** Hands the links that should leave the page to the main process, before the page's own handlers run. */
export function installLinkInterception(): void {
  document.addEventListener("click", (event) => event.button === MAIN_BUTTON && interceptLink(event), true);
  document.addEventListener(
    "auxclick",
    (event) => event.button === MIDDLE_BUTTON && interceptLink(event),
    true,
  );
}

function findOpenableAnchor(event: MouseEvent): HTMLAnchorElement | undefined {
  // The composed path also finds anchors inside open shadow trees, where the event's target is
  // only the host.
  const anchor = event.composedPath().find((target) => target instanceof HTMLAnchorElement);
  if (!anchor?.getAttribute("href") || anchor.hasAttribute("download")) return undefined;
  return anchor.closest('[aria-disabled="true"]') ? undefined : anchor;
}

function interceptLink(event: MouseEvent): void {
  const anchor = findOpenableAnchor(event);
  if (!anchor) return;
  const isCommandKeyHeld = process.platform === "darwin" ? event.metaKey : event.ctrlKey;
  const hasModifier = event.type === "auxclick" || isCommandKeyHeld || event.shiftKey;
  // A plain click in editable text places the caret, so it is not a request to open the link.
  if (anchor.isContentEditable && !hasModifier) return;

  const url = tryParseUrl(anchor.getAttribute("href")!, anchor.baseURI || document.baseURI);
  // Returns before `preventDefault`, so a denied link is not sent and the event goes on unchanged.
  if (!url || HARD_DENIED_EXTERNAL_PROTOCOLS.includes(url.protocol)) return;
  if (isHttpUrl(url.href) && !hasModifier && anchor.target.toLowerCase() !== "_blank") return;

  event.preventDefault();
  event.stopImmediatePropagation();
  // Shift brings the new tab to the front, as does a plain click on a "_blank" link.
  const options = { background: hasModifier && !event.shiftKey };
  invokeValidated("server-view/open-url-in-new-tab", url.href, options).catch((error) =>
    logger.warn("[Zorbel] Failed to open the link in a new tab", error),
  );
}
