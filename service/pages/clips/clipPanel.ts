/*
 * Offers one panel that is shared by all steps of a clip. Showing a step replaces the whole
 * content, and closing also empties the panel.
 */
import { element } from "../element.ts";

/** Stays in the document while views come and go. */
export const clipPanel = element("aside", { class: "clip-panel", hidden: true });

export function showInPanel(...children: Parameters<typeof element>[2][]): void {
  // Callers can pass an optional child as `condition && child`.
  clipPanel.replaceChildren(...children.filter((child) => child !== undefined && child !== false));
  clipPanel.hidden = false;
}

export function closePanel(): void {
  clipPanel.hidden = true;
  clipPanel.replaceChildren();
}

export const title = (text: string) => element("b", { role: "status" }, text);

export const button = (label: string, onclick: () => void, className?: string) =>
  element("button", { class: className, onclick }, label);
