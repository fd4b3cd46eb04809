import { atom } from "jotai/vanilla";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { findMatchingServer, lastSelectedServerUrlAtom } from "../../../state/settings/currentView.shared.ts";
import { rootStateAtom } from "../../../store/store.shared.ts";

/** The signed-in workspace that an account screen's back button leads to. */
export const returnServerIdAtom = atom((get) => {
  const signedIn = get(rootStateAtom).servers.filter((server) => server.userLoggedIn !== false);
  const server = findMatchingServer(signedIn, get(lastSelectedServerUrlAtom)) ?? signedIn[0];
  return server && getServerId(server);
});

/** The last selected workspace, if it has lost its session and so sent the user to the sign-in screen. */
export const reconnectTargetAtom = atom((get) => {
  const server = findMatchingServer(get(rootStateAtom).servers, get(lastSelectedServerUrlAtom));
  return server?.userLoggedIn === false ? server : undefined;
});

export function getReconnectName({ workspaceName, title, subdomain, url }: Server): string {
  return workspaceName?.trim() || title?.trim() || subdomain?.trim() || tryParseUrl(url)?.hostname || url;
}
