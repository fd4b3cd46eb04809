/*
 * Moves a workspace view to the place requested for it, in whole pixels, and then updates the
 * page's rail state and the find bar. Without a view, the bounds are left on a pending recovery,
 * if there is one.
 */
import type { Rectangle } from "electron";
import { buildViewKey, type ViewIdentity } from "../../servers/viewKey.shared.ts";
import { repositionWorkspaceFindBarFor } from "../findBar/findBar.ts";
import { isRailBesideBounds, isRailToggle, toCoveringBounds } from "./geometry.ts";
import { deferBoundsUntilHtmlFullScreenEnds } from "./htmlFullScreen.ts";
import { setWorkspaceRailBeside } from "./rail.ts";
import { unexpectedRecoveries } from "./recoveryState.ts";
import { views } from "./registry.ts";

const SIDEBAR_TOGGLE_DURATION_MS = 140;
const SIDEBAR_TOGGLE_EASING = "ease-in-out";

export function setServerWebContentsViewBounds(request: ViewIdentity & { readonly bounds: Rectangle }): void {
  const key = buildViewKey(request);
  const entry = views.get(key);
  if (!entry) {
    const recovery = unexpectedRecoveries.get(key);
    if (recovery) recovery.bounds = request.bounds;
    return;
  }
  const bounds = toCoveringBounds(request.bounds);
  if (deferBoundsUntilHtmlFullScreenEnds(entry, bounds)) return;

  const { view, webContents } = entry;
  // A move from x 48, width 952 to x 0, width 1000 keeps the right edge at 1000, so it is
  // animated.
  if (isRailToggle(view.getBounds(), bounds)) {
    view.setBounds(bounds, {
      animate: { duration: SIDEBAR_TOGGLE_DURATION_MS, easing: SIDEBAR_TOGGLE_EASING },
    });
  } else {
    view.setBounds(bounds);
  }
  // Empty bounds have no place beside the rail, so the page keeps its last rail state.
  if (bounds.width > 0) setWorkspaceRailBeside(webContents, isRailBesideBounds(bounds));
  repositionWorkspaceFindBarFor(webContents);
}
