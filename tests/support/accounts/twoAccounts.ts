/*
 * Provides the servers of two accounts, and a wait that ends once the service has logged two
 * bootstrap requests.
 */
import { API_PATHS } from "../../../service/sites.ts";
import { JONAH } from "../../../service/users.ts";
import { WORKSPACE_SERVERS } from "../../../service/workspaces.ts";
import type { startSignedIn } from "../signedIn.ts";

/** Mara's Larkspur and Jonah's Tidewater. */
export const SERVERS_OF_BOTH = [
  WORKSPACE_SERVERS[0]!,
  { ...WORKSPACE_SERVERS[1]!, accountUserHash: JONAH.userHash, accountEmail: JONAH.email },
];

type SignedInApplication = Awaited<ReturnType<typeof startSignedIn>>;

/**
 * Pass the log's current length as `since` to ignore earlier requests: with 5 logged, counting
 * starts at index 5.
 */
export const waitForSyncOfBoth = ({ service, waitFor }: SignedInApplication, since = 0) =>
  waitFor("both accounts to be synced", () => {
    const requests = service.requests.slice(since).filter(({ url }) => url.includes(API_PATHS.bootstrap));
    return requests.length >= 2;
  });
