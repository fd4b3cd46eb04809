import { type ComponentType, useEffect, useState } from "react";
import { hideWorkspaceViews } from "../panes/viewRequests.ts";
import { useRootStateSelector } from "../useStore.ts";
import { selectActiveAccountHasServer } from "../workspaceSync/accountWorkspaces.ts";

const loadSignIn = async () => (await import("./LoginView.tsx")).LoginView;
const loadSetup = async () => (await import("./WorkspaceOnboardingView.tsx")).WorkspaceOnboardingView;

/** Shown in place of a workspace: the set-up screen if the account has none, else the sign-in screen. */
export function AccountScreen() {
  const setupAccount = useRootStateSelector((state) =>
    state.palvix.isAuthenticated && !selectActiveAccountHasServer(state) ? state.palvix.userHash : null,
  );
  useEffect(hideWorkspaceViews, []);
  // The key gives each account a set-up screen of its own, with nothing left from the previous one.
  return <LoadedScreen key={setupAccount} load={setupAccount ? loadSetup : loadSignIn} />;
}

/** Not `lazy` with `Suspense`, because React holds back the content for 300 ms after showing a fallback. */
function LoadedScreen({ load }: { readonly load: () => Promise<ComponentType> }) {
  const [Screen, setScreen] = useState<ComponentType>();
  useEffect(() => void load().then((loaded) => setScreen(() => loaded)), [load]);
  return Screen && <Screen />;
}
