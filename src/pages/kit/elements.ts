/* For the pages that do without React. */

/** Returns the element with this id, which must exist. */
export const find = <Found extends HTMLElement = HTMLElement>(id: string) =>
  document.querySelector<Found>(`#${id}`)!;

/** Changes text only when needed, because assistive technology announces every change of a live region. */
export function setText(element: HTMLElement, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}
