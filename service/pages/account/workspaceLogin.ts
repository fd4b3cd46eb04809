/*
 * Opens each button's address in a new window, and reports the user as logged out.
 */
import { handleBeforeDiscard } from "../router.ts";

for (const button of document.querySelectorAll("button")) {
  button.addEventListener("click", () => window.open(button.dataset.url, "_blank"));
}
handleBeforeDiscard();
window.Zorbel?.setUserLoggedIn?.(false);
