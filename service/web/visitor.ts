/*
 * Resolves a request to a workspace member through its session cookie, or refuses it with a 401.
 */
import type { Authority } from "../authority/authority.ts";
import { Refusal } from "../authority/refusal.ts";
import type { ServedHost } from "../environments.ts";
import type { Member } from "../notifier/member.ts";

/** Finds the member whose session cookie a workspace's page sends. */
export async function identifyVisitor(
  authority: Authority,
  request: Request,
  host: ServedHost,
): Promise<Member> {
  const session = await authority.browserSessions.identify(host.root, request);
  // A session alone is not enough: its user must also be a member at this host. Both failures give
  // the same refusal.
  const member = session && authority.members.find(session.user.userHash, host);
  if (!member) throw new Refusal(401, "UNAUTHORIZED", "The page is not signed in to this workspace");
  return member;
}
