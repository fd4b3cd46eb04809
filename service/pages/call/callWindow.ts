/*
 * Moves a call's element between the page and a picture-in-picture window. The element itself is
 * moved, not copied, so its listeners and state go with it. Closing the window, by the user or by
 * code, fires the event that brings the element back.
 */
import { element } from "../element.ts";

const WINDOW_SIZE = { width: 460, height: 300 };

/** Moves `view` into a picture-in-picture window, and back to `place` when that closes. */
export async function popOut(view: HTMLElement, place: HTMLElement): Promise<void> {
  const opened = await window.documentPictureInPicture.requestWindow(WINDOW_SIZE);
  // The view is already there, so a second move and a second listener are not needed.
  if (view.ownerDocument === opened.document) return;
  // The new window starts with an empty document, so the root's inline style and the stylesheets
  // have to be carried over.
  const brand = document.documentElement.style.cssText;
  opened.document.documentElement.style.cssText = brand;
  for (const sheet of document.querySelectorAll<HTMLLinkElement>("link[rel=stylesheet]")) {
    opened.document.head.append(element("link", { rel: "stylesheet", href: sheet.href }));
  }
  opened.document.body.className = "call-window";
  opened.document.body.append(view);
  place.replaceChildren(element("p", {}, "This call is in its own window."));
  opened.addEventListener("pagehide", () => place.replaceChildren(view), { once: true });
}

export function closeCallWindow(): void {
  window.documentPictureInPicture?.window?.close();
}

/** Calls `leave` when the user turns to another tab or application window. */
export function onTabLeft(leave: () => void): () => void {
  const follow = (event: Event) => {
    if ((event as CustomEvent<{ state: string }>).detail.state === "hidden") leave();
  };
  document.addEventListener("zorbel:workspace-visibility", follow);
  return () => document.removeEventListener("zorbel:workspace-visibility", follow);
}
