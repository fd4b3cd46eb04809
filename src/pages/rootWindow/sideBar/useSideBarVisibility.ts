/*
 * Works out whether the sidebar is rendered and whether it takes up the left edge, from the
 * settings, the root state and the accounts being signed out. Rendering does not depend on the
 * user's setting, so a collapsed sidebar can still be rendered.
 */
import { isSideBarEnabledAtom } from "../../../state/settings/settings.shared.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { isAuthChromeActiveAtom, isLeaving, leavingAccountsAtom } from "../serverSelection.ts";
import { useRootStateSelector } from "../useStore.ts";

interface SideBarVisibility {
  readonly shouldRender: boolean;
  /** The user's setting. */
  readonly isExpanded: boolean;
  readonly isOccupyingLeftEdge: boolean;
  /** True while the sign-in or the set-up screen is shown in place of a workspace. */
  readonly isAuthChromeActive: boolean;
}

export function useSideBarVisibility(): SideBarVisibility {
  const isAuthChromeActive = useAtomValue(isAuthChromeActiveAtom);
  const isExpanded = useAtomValue(isSideBarEnabledAtom);
  const areAllLeaving = isLeaving(useAtomValue(leavingAccountsAtom));
  // Without servers, a signed-in user counts as content only outside the sign-in and set-up
  // screens.
  const hasContent = useRootStateSelector(
    ({ servers, palvix }) => servers.length > 0 || (!isAuthChromeActive && palvix.isAuthenticated),
  );
  const shouldRender = hasContent && !areAllLeaving;
  return { shouldRender, isExpanded, isOccupyingLeftEdge: shouldRender && isExpanded, isAuthChromeActive };
}
