import type { Rectangle, View } from "electron";
import { haveSameFields } from "../../../lang/records.shared.ts";
import { SIDEBAR_TOGGLE_DURATION_MS, SIDEBAR_TOGGLE_EASING } from "../../../rootWindow/chromeBar.shared.ts";

/*
 * While `View.setBounds` animates, `getBounds()` returns the old rectangle, and the end of the animation writes
 * its target again over any newer bounds. When a page is destroyed, its view has lost its bounds. All workspace
 * views are therefore placed through this module.
 */

const ANIMATION = { duration: SIDEBAR_TOGGLE_DURATION_MS, easing: SIDEBAR_TOGGLE_EASING } as const;

const placedBounds = new WeakMap<View, Rectangle>();
/** The targets of the running animations. */
const animations = new WeakMap<View, Rectangle>();

/** Returns the bounds that the view has, will have once its animation ends, or had until its page was destroyed. */
export function getViewBounds(view: View): Rectangle {
  return placedBounds.get(view) ?? view.getBounds();
}

export function placeView(view: View, bounds: Rectangle, { isAnimated = false } = {}): void {
  placedBounds.set(view, bounds);
  const target = animations.get(view);
  if (isAnimated && !target) animate(view, bounds);
  // Setting the target early would look like the end of the animation.
  else if (!target || !haveSameFields(bounds, target)) view.setBounds(bounds);
}

function animate(view: View, target: Rectangle): void {
  const finishAtTarget = () => {
    if (!haveSameFields(view.getBounds(), target)) return;
    view.off("bounds-changed", finishAtTarget);
    animations.delete(view);
    view.setBounds(getViewBounds(view));
  };
  animations.set(view, target);
  view.on("bounds-changed", finishAtTarget);
  view.setBounds(target, { animate: ANIMATION });
}
