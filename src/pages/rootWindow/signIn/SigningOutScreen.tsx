import { atom } from "jotai/vanilla";
import { t } from "../../../i18n/translate.shared.ts";
import { currentServerAtom } from "../../../state/settings/currentView.shared.ts";
import { isAuthChromeActiveAtom, isLeaving, leavingAccountsAtom } from "../serverSelection.ts";
import { AuthChromeBar, AuthScreen } from "./authFrame.tsx";
import { setupAccountAtom } from "./signInTargets.ts";

/** True if the window would show a workspace or the set-up screen of an account that is being signed out. */
export const isSignOutShownAtom = atom((get) => {
  const accounts = get(leavingAccountsAtom);
  if (!get(isAuthChromeActiveAtom)) return isLeaving(accounts, get(currentServerAtom)?.accountUserHash);
  const setupAccount = get(setupAccountAtom);
  return setupAccount !== null && isLeaving(accounts, setupAccount);
});

export function SigningOutScreen() {
  return (
    <AuthScreen>
      <AuthChromeBar />
      <div className="notice">
        <p role="status">
          <span className="spinner" />
          {t("workspace.signingOut")}
        </p>
      </div>
    </AuthScreen>
  );
}
