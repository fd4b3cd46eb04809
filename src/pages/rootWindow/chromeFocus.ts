import { FOCUS_CHROME_BAR_CHANNEL } from "../../rootWindow/chromeBar.shared.ts";
import { isMouseClick } from "../kit/mouseClick.ts";
import { returnFocusToPage } from "./tabCommands.ts";

const CURRENT_TAB = ".workspace:not([hidden]) .tab-bar [aria-current]";
/** The sign-in screens have a bar without tabs. */
const BACK_BUTTON = ".auth-chrome-bar button";

/**
 * Focuses the selected tab when the user comes here from a view's page with F6, and returns the focus to that page
 * after a mouse click. A space would otherwise press the clicked button again.
 */
export function installChromeFocus(): void {
  desktopIpc.on(FOCUS_CHROME_BAR_CHANNEL, () => {
    const control = document.querySelector<HTMLElement>(`${CURRENT_TAB}, ${BACK_BUTTON}`);
    // There is no focus ring after a mouse click. `focusVisible` shows it, unless the control has the focus already.
    control?.blur();
    control?.focus({ focusVisible: true });
  });
  addEventListener("click", (event) => {
    // A menu returns the focus when it closes.
    if (isMouseClick(event) && !document.activeElement?.ariaHasPopup) returnFocusToPage();
  });
}
