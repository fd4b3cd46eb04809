import { FOCUS_CHROME_BAR_CHANNEL } from "../../rootWindow/chromeBar.shared.ts";
import { returnFocusToPage } from "./tabCommands.ts";

const CURRENT_TAB = ".workspace:not([hidden]) .tab-bar [aria-current]";
/** The sign-in screens have a bar without tabs. */
const BACK_BUTTON = ".auth-chrome-bar button";

/**
 * Focuses the selected tab when the user comes here from a view's page with F6, and returns the focus to that page
 * after a mouse click beside the controls.
 */
export function installChromeFocus(): void {
  desktopIpc.on(FOCUS_CHROME_BAR_CHANNEL, () => {
    const control = document.querySelector<HTMLElement>(`${CURRENT_TAB}, ${BACK_BUTTON}`);
    // There is no focus ring after a mouse click. `focusVisible` shows it, unless the control has the focus already.
    control?.blur();
    control?.focus({ focusVisible: true });
  });
  addEventListener("click", ({ detail }) => {
    // `detail` is 0 if assistive technology presses a control, which does not focus it.
    if (detail > 0 && document.activeElement === document.body) returnFocusToPage();
  });
}
