/*
 * Shows or hides the side bar by flipping its setting, keeps the focus on the toggle, and is
 * disabled when a policy locks that setting.
 */
import { flushSync } from "react-dom";
import { t } from "../../../i18n/translate.shared.ts";
import { isSideBarEnabledAtom, setIsSideBarEnabled } from "../../../state/settings/settings.shared.ts";
import { policyLockedAtomKeysAtom } from "../../../store/atomSync.shared.ts";
import { SideBarIcon } from "../../kit/icons.tsx";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { ChromeButton } from "../tabBar/ChromeButton.tsx";

export function SideBarToggle() {
  const isShown = useAtomValue(isSideBarEnabledAtom);
  const isLocked = useAtomValue(policyLockedAtomKeysAtom).includes("isSideBarEnabled");
  const toggle = () => {
    // Forces React to render the change before the next statement. Otherwise the query could find
    // the old button just before it is removed, and the focus would be lost with it.
    flushSync(() => setIsSideBarEnabled(!isShown));
    // On Windows the button moves between the rail and the tab bar, which would drop the focus.
    document.querySelector<HTMLElement>(".side-bar-toggle")?.focus({ preventScroll: true });
  };
  return (
    <ChromeButton
      className="side-bar-toggle"
      label={t(isShown ? "sidebar.hide" : "sidebar.show")}
      disabled={isLocked}
      onClick={toggle}
    >
      <SideBarIcon />
    </ChromeButton>
  );
}
