import type { Server } from "../src/servers/server.shared.ts";
import type { SignedInAccount } from "./scriptedSignIn.ts";

/** Returns the saved state of a profile with these accounts and workspaces. The first of each is current. */
export function createSignedInState(
  rootDomain: string,
  accounts: readonly SignedInAccount[],
  servers: readonly Server[],
) {
  return {
    servers,
    palvix: { rootDomain, accounts, ...accounts[0] },
    currentView: { url: servers[0]?.url },
  };
}
