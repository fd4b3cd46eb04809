/** Called before an in-page navigation. Resolves to true if the navigation may proceed. */
type LeavingGuard = () => Promise<boolean>;

let guard: LeavingGuard | undefined;
let show: () => void = () => {};
let shownUrl = location.href;

function showLocation(): void {
  guard = undefined;
  shownUrl = location.href;
  show();
}

/** Re-renders the current view after its state has changed. */
export function refresh(): void {
  show();
}

export function guardLeaving(next: LeavingGuard | undefined): void {
  guard = next;
}

/**
 * Responds to the event that the desktop application dispatches before it reloads, closes or discards the
 * page: cancels it if there is unsaved work, and acknowledges it otherwise.
 */
export function handleBeforeDiscard(): void {
  window.addEventListener("zorbel:desktop-before-discard", (event) => {
    if (guard) event.preventDefault();
    else (event as CustomEvent<{ acknowledged: boolean }>).detail.acknowledged = true;
  });
}

export async function navigate(url: string): Promise<void> {
  if (guard && !(await guard())) return;
  history.pushState(null, "", url);
  showLocation();
}

function findOwnLink(event: MouseEvent): HTMLAnchorElement | undefined {
  const link = (event.target as Element).closest("a");
  const isModifiedClick =
    event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey;
  if (!link || isModifiedClick || link.target || link.download || link.rel === "external") return undefined;
  return link.origin === location.origin ? link : undefined;
}

/** Handles same-origin links and history traversal without reloading the document. */
export function followLinks(render: () => void): void {
  show = render;
  document.addEventListener("click", (event) => {
    const link = findOwnLink(event);
    if (!link) return;
    event.preventDefault();
    void navigate(link.href);
  });
  window.addEventListener("popstate", async () => {
    const target = location.href;
    if (!guard) return showLocation();
    // `popstate` cannot be cancelled, so restore the unsaved view's URL while the guard asks the user.
    history.pushState(null, "", shownUrl);
    await navigate(target);
  });
}
