/*
 * Serves the key set, the refresh of a token and the account overview that a signed-in client
 * loads. Each endpoint refuses cookies first, then checks its input, and leaves token and session
 * rules to `nativeSessions`. Refusals are thrown, not returned.
 */
import * as z from "zod/mini";
import { PALVIX_CLIENT_ID } from "../../src/palvixProtocol/clientRegistration.shared.ts";
import type { Directory } from "../directory.ts";
import { getWorkspaceAuthority } from "../environments.ts";
import { findUser } from "../users.ts";
import { workspaceUrl } from "../workspaces.ts";
import type { Endpoint } from "./authority.ts";
import { createSuccess, parseJsonBody, parseQuery, Refusal, refuseCookies } from "./refusal.ts";

const clientSchema = z.literal(PALVIX_CLIENT_ID);

export const getKeySet: Endpoint = ({ signer }, request) => {
  refuseCookies(request);
  return Response.json(signer.getKeySet(), { headers: { "cache-control": "no-store" } });
};

const refreshSchema = z.strictObject({
  client_id: clientSchema,
  grant_type: z.literal("refresh_token"),
  refresh_token: z.string(),
});

export const refreshSession: Endpoint = async ({ nativeSessions }, request, { root }) => {
  refuseCookies(request);
  const { refresh_token } = await parseJsonBody(refreshSchema, request);
  const userHash = request.headers.get("x-user");
  // Catches a missing or empty header only. A hash outside the session is left to `rotate`, which
  // answers 409 while the session has live accounts.
  if (!userHash) throw new Refusal(400, "INVALID_REQUEST", "The x-user header is missing");
  const answer = await nativeSessions.rotate(root, refresh_token, userHash);
  return Response.json({ token_type: "Bearer", ...answer }, { headers: { "cache-control": "no-store" } });
};

/**
 * Expects the hash of an existing user, as the result of `findUser` is used unchecked. `order` is
 * the position in the directory's list, starting at 0.
 */
function describeAccount(directory: Directory, root: string, userHash: string) {
  const { email, name } = findUser(userHash)!;
  const workspace_user = directory.listMemberships(userHash).map(({ workspace, ...membership }, order) => ({
    workspace_user_id: membership.workspaceUserId,
    is_owner: membership.isOwner,
    unread_notification_count: 0,
    unread_message_count: null,
    order,
    workspace: {
      workspace_id: workspace.workspaceId,
      name: workspace.name,
      subdomain: workspace.label,
      domain: root,
      custom_domain: null,
      server: { url: `https://${getWorkspaceAuthority(workspace, root)}` },
      logomark: { full_path: `${workspaceUrl(workspace, root)}assets/logo.svg`, is_default: false },
    },
  }));
  return { user_hash: userHash, email, name, workspace_user };
}

export const bootstrap: Endpoint = async ({ nativeSessions, directory }, request, { root }) => {
  refuseCookies(request);
  // Called only for its refusals: a missing, unknown or repeated parameter ends the request before
  // the token is read.
  parseQuery(z.strictObject({ client_id: clientSchema }), new URL(request.url));
  const { session, user } = await nativeSessions.authenticate(root, request);
  // Lists live accounts only, so a linked account that has signed out disappears while the others
  // stay.
  return createSuccess({
    me: { user_hash: user.userHash },
    accounts: session.liveUserHashes.map((userHash) => describeAccount(directory, root, userHash)),
  });
};
