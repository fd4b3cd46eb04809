import { useEffect, useState } from "react";
import { desktopStore } from "../../../store/store.shared.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { hideWorkspaceViews } from "../panes/viewRequests.ts";
import { LoginView } from "./LoginView.tsx";
import { isAddingAccountAtom, reconnectTargetAtom, setupAccountAtom } from "./signInTargets.ts";
import { WorkspaceOnboardingView } from "./WorkspaceOnboardingView.tsx";

/** Shown in place of a workspace: the set-up screen or the sign-in screen. */
export function AccountScreen() {
  const setupAccount = useAtomValue(setupAccountAtom);
  const [isScreenChosen, setIsScreenChosen] = useState(false);
  useEffect(hideWorkspaceViews, []);
  useEffect(() => {
    // Checked only now, because a workspace that loses its session later must not close the set-up screen.
    if (desktopStore.get(reconnectTargetAtom)) desktopStore.set(isAddingAccountAtom, true);
    setIsScreenChosen(true);
    return () => desktopStore.set(isAddingAccountAtom, false);
  }, []);
  if (!isScreenChosen) return null;
  // The key gives each account a set-up screen of its own, with nothing left from the previous one.
  return setupAccount ? <WorkspaceOnboardingView key={setupAccount} /> : <LoginView />;
}
