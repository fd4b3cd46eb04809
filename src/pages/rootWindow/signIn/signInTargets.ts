import { atom } from "jotai/vanilla";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { findMatchingServer, lastSelectedServerUrlAtom } from "../../../state/settings/currentView.shared.ts";
import { rootStateAtom } from "../../../store/store.shared.ts";
import { selectActiveAccountHasServer } from "../workspaceSync/accountWorkspaces.ts";

/** The signed-in workspace that an account screen's back button leads to. */
export const returnServerIdAtom = atom((get) => {
  const signedIn = get(rootStateAtom).servers.filter(
    ({ accountUserHash, userLoggedIn }) => accountUserHash && userLoggedIn !== false,
  );
  const server = findMatchingServer(signedIn, get(lastSelectedServerUrlAtom)) ?? signedIn[0];
  return server && getServerId(server);
});

/** The last selected workspace, if it has lost its session and so sent the user to the sign-in screen. */
export const reconnectTargetAtom = atom((get) => {
  const server = findMatchingServer(get(rootStateAtom).servers, get(lastSelectedServerUrlAtom));
  return server?.userLoggedIn === false ? server : undefined;
});

/**
 * Shows the sign-in screen even if the active account has no workspace. True if the user chose "Add Another Account"
 * or has a workspace to reconnect, until they leave the screen or have signed in.
 */
export const isAddingAccountAtom = atom(false);

/** The active account, if it has no workspace. */
export const accountWithoutWorkspaceAtom = atom((get) => {
  const state = get(rootStateAtom);
  const { isAuthenticated, userHash } = state.palvix;
  return isAuthenticated && !selectActiveAccountHasServer(state) ? userHash : null;
});

/** The account whose set-up screen is shown in place of the sign-in screen. */
export const setupAccountAtom = atom((get) =>
  get(isAddingAccountAtom) ? null : get(accountWithoutWorkspaceAtom),
);

export function getReconnectName({ workspaceName, title, subdomain, url }: Server): string {
  return workspaceName?.trim() || title?.trim() || subdomain?.trim() || tryParseUrl(url)?.hostname || url;
}
