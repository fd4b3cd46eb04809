import { type ComponentType, useEffect, useState } from "react";
import { desktopStore } from "../../../store/store.shared.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { hideWorkspaceViews } from "../panes/viewRequests.ts";
import { isAddingAccountAtom, reconnectTargetAtom, setupAccountAtom } from "./signInTargets.ts";

const loadSignIn = async () => (await import("./LoginView.tsx")).LoginView;
const loadSetup = async () => (await import("./WorkspaceOnboardingView.tsx")).WorkspaceOnboardingView;

/** Shown in place of a workspace: the set-up screen or the sign-in screen. */
export function AccountScreen() {
  const setupAccount = useAtomValue(setupAccountAtom);
  useEffect(hideWorkspaceViews, []);
  useEffect(() => {
    // Checked only now, because a workspace that loses its session later must not close the set-up screen.
    if (desktopStore.get(reconnectTargetAtom)) desktopStore.set(isAddingAccountAtom, true);
    return () => desktopStore.set(isAddingAccountAtom, false);
  }, []);
  // The key gives each account a set-up screen of its own, with nothing left from the previous one.
  return <LoadedScreen key={setupAccount} load={setupAccount ? loadSetup : loadSignIn} />;
}

/** Not `lazy` with `Suspense`, because React holds back the content for 300 ms after showing a fallback. */
function LoadedScreen({ load }: { readonly load: () => Promise<ComponentType> }) {
  const [Screen, setScreen] = useState<ComponentType>();
  useEffect(() => void load().then((loaded) => setScreen(() => loaded)), [load]);
  return Screen && <Screen />;
}
