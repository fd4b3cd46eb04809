/** Asked before the page shown is left for another one of this workspace; resolves to whether it may be. */
type LeavingGuard = () => Promise<boolean>;

let guard: LeavingGuard | undefined;
let show: () => void = () => {};
let shownAddress = location.href;

function showAddress(): void {
  guard = undefined;
  shownAddress = location.href;
  show();
}

/** Shows the same page again, for what has changed on it. */
export function refresh(): void {
  show();
}

export function guardLeaving(next: LeavingGuard | undefined): void {
  guard = next;
}

/** The desktop application asks before it reloads or closes the page, or puts it away. */
export function answerForUnsavedWork(): void {
  window.addEventListener("zorbel:desktop-before-discard", (event) => {
    if (guard) event.preventDefault();
    else (event as CustomEvent<{ acknowledged: boolean }>).detail.acknowledged = true;
  });
}

export async function navigate(address: string): Promise<void> {
  if (guard && !(await guard())) return;
  history.pushState(null, "", address);
  showAddress();
}

function findOwnLink(event: MouseEvent): HTMLAnchorElement | undefined {
  const link = (event.target as Element).closest("a");
  const asksForMore = event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey;
  return link && !asksForMore && link.target === "" && link.origin === location.origin ? link : undefined;
}

/** Follows this workspace's links without loading its page again. */
export function followLinks(showCurrentAddress: () => void): void {
  show = showCurrentAddress;
  document.addEventListener("click", (event) => {
    const link = findOwnLink(event);
    if (!link) return;
    event.preventDefault();
    void navigate(link.href);
  });
  window.addEventListener("popstate", async () => {
    const target = location.href;
    if (!guard) return showAddress();
    // The browser has moved already: stand where the unsaved page is until the answer is known.
    history.pushState(null, "", shownAddress);
    await navigate(target);
  });
}
