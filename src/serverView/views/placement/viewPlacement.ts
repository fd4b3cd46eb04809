import type { Rectangle, View } from "electron";
import { haveSameFields } from "../../../lang/records.shared.ts";
import { SIDEBAR_TOGGLE_DURATION_MS, SIDEBAR_TOGGLE_EASING } from "../../../rootWindow/chromeBar.shared.ts";

/*
 * While `View.setBounds` animates, `getBounds()` returns the old rectangle, and the end of the animation writes
 * its target again over any newer bounds. All workspace views are therefore placed through this module.
 */

const ANIMATION = { duration: SIDEBAR_TOGGLE_DURATION_MS, easing: SIDEBAR_TOGGLE_EASING } as const;

interface Animation {
  readonly target: Rectangle;
  /** The latest bounds requested since the animation began. */
  wanted: Rectangle;
}

const animations = new WeakMap<View, Animation>();

/** Returns the bounds that the view has, or will have once its animation ends. */
export function getViewBounds(view: View): Rectangle {
  return animations.get(view)?.wanted ?? view.getBounds();
}

export function placeView(view: View, bounds: Rectangle, { isAnimated = false } = {}): void {
  const running = animations.get(view);
  if (running) {
    running.wanted = bounds;
    // Setting the target early would look like the end of the animation.
    if (!haveSameFields(bounds, running.target)) view.setBounds(bounds);
  } else if (isAnimated) {
    animate(view, bounds);
  } else {
    view.setBounds(bounds);
  }
}

function animate(view: View, target: Rectangle): void {
  const animation: Animation = { target, wanted: target };
  const finishAtTarget = () => {
    if (!haveSameFields(view.getBounds(), target)) return;
    view.off("bounds-changed", finishAtTarget);
    animations.delete(view);
    view.setBounds(animation.wanted);
  };
  animations.set(view, animation);
  view.on("bounds-changed", finishAtTarget);
  view.setBounds(target, { animate: ANIMATION });
}
