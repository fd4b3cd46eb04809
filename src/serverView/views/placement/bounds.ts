/*
 * Routes the bounds requested for a tab's view to whatever can use them now: a waiting recovery,
 * the full screen that will restore them later, or the view itself.
 */
import { type Rectangle, systemPreferences } from "electron";
import { buildViewKey, type ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { repositionWorkspaceFindBarFor } from "../../findBar/findInPage.ts";
import { unexpectedRecoveries } from "../loading/recoveryState.ts";
import { views } from "../registry.ts";
import { isRailBesideBounds, isRailToggle, toCoveringBounds } from "./geometry.ts";
import { deferBoundsUntilHtmlFullScreenEnds } from "./htmlFullScreen.ts";
import { setWorkspaceRailBeside } from "./rail.ts";
import { getViewBounds, placeView } from "./viewPlacement.ts";

export function setServerWebContentsViewBounds(request: ViewIdentity & { readonly bounds: Rectangle }): void {
  const key = buildViewKey(request);
  const entry = views.get(key);
  if (!entry) {
    const recovery = unexpectedRecoveries.get(key);
    if (recovery) recovery.bounds = request.bounds;
    return;
  }
  // For example, x 10.4 and width 100.2 become x 10 and width 101, since the right edge 110.6
  // rounds up to 111.
  const bounds = toCoveringBounds(request.bounds);
  if (deferBoundsUntilHtmlFullScreenEnds(entry, bounds)) return;

  const { view, webContents } = entry;
  // Decided before `placeView`, which overwrites the bounds that `getViewBounds` returns.
  const isAnimated =
    view.getVisible() &&
    isRailToggle(getViewBounds(view), bounds) &&
    !systemPreferences.getAnimationSettings().prefersReducedMotion;
  placeView(view, bounds, { isAnimated });
  // A view without width has no rail position of its own, so the page keeps the last one.
  if (bounds.width > 0) setWorkspaceRailBeside(webContents, isRailBesideBounds(bounds));
  repositionWorkspaceFindBarFor(webContents);
}
