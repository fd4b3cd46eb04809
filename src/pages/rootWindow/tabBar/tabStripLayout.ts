/* Measures the tab strip and publishes the results as attributes for tabBar.css, without a React render. */

const TOLERANCE_PX = 1;
/** The width of the fade at a scrolled edge (`--fade` in tabBar.css). */
const EDGE_FADE_PX = 12;

export function updateTabStripEdges(strip: HTMLElement): void {
  const { scrollLeft, scrollWidth, clientWidth } = strip;
  strip.dataset.scrolledStart = String(scrollLeft > TOLERANCE_PX);
  strip.dataset.scrolledEnd = String(scrollWidth - clientWidth - scrollLeft > TOLERANCE_PX);
}

/** Brings the active tab into view, clear of the faded edges. */
export function scrollTabStrip(strip: HTMLElement, { smooth }: { readonly smooth: boolean }): void {
  const { scrollLeft, scrollWidth, clientWidth } = strip;
  if (clientWidth === 0) return;
  const isOverflowing = scrollWidth - clientWidth > TOLERANCE_PX;
  const tab = strip.querySelector<HTMLElement>(".tab[data-active=true]");
  if (isOverflowing && tab) {
    const startAligned = tab.offsetLeft - EDGE_FADE_PX;
    const endAligned = tab.offsetLeft + tab.offsetWidth + EDGE_FADE_PX - clientWidth;
    // The start wins if the strip is narrower than the tab.
    const left = Math.max(0, Math.round(Math.min(startAligned, Math.max(scrollLeft, endAligned))));
    const isAnimated = smooth && !matchMedia("(prefers-reduced-motion: reduce)").matches;
    strip.scrollTo({ left, behavior: isAnimated ? "smooth" : "instant" });
  }
  updateTabStripEdges(strip);
  strip.dataset.overflowing = String(isOverflowing);
}

export function scrollTabStripByWheel(strip: HTMLElement, event: WheelEvent): void {
  const isOverflowing = strip.scrollWidth - strip.clientWidth > TOLERANCE_PX;
  if (!isOverflowing || Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return;
  event.preventDefault();
  strip.scrollLeft += event.deltaY;
}

export function freezeTabWidths(strip: HTMLElement, tab: HTMLElement): void {
  strip.style.setProperty("--tab-frozen-width", `${tab.getBoundingClientRect().width}px`);
  strip.dataset.frozen = "true";
}

export function releaseTabWidths(strip: HTMLElement): void {
  if (strip.dataset.frozen !== "true") return;
  strip.dataset.frozen = "false";
  strip.style.removeProperty("--tab-frozen-width");
}
