/*
 * Hands a native session's account over to a web page by means of a short-lived code. Both mint
 * endpoints first tie the request to its account and its own origin and finally store the code;
 * the workspace variant checks the workspace and the membership in between. The exchange finds the
 * code in the same records, confirms that the account is still signed in, and turns the code into
 * browser cookies. These stay on the record, so a repeat with the same nonce gets them again.
 */
import * as z from "zod/mini";
import { getWorkspaceAuthority, type ServedHost } from "../environments.ts";
import type { Authority, Endpoint } from "./authority.ts";
import { DECOY_COOKIE } from "./browserSessions.ts";
import { createSuccess, parseJsonBody, Refusal, refuseCookies } from "./refusal.ts";
import { createSecret } from "./secrets.ts";

/** Lets the holder start one browser session of one account on one origin. */
export interface HandoffCode {
  readonly code: string;
  readonly nativeSessionId: string;
  readonly userHash: string;
  readonly origin: string;
  readonly expiresAt: number;
  /**
   * Filled by the first successful exchange. Later ones get these cookies only with the same
   * nonce.
   */
  redeemed?: { readonly nonce: string; readonly cookies: readonly string[] };
}

const CODE_LIFETIME_MS = 60_000;
/** A client may mark its own exchange requests with this header, and must remove it before sending. */
const MARKER_HEADER = "x-zorbel-desktop-handoff";

const rootMintSchema = z.strictObject({ target_origin: z.string(), target_user_hash: z.string() });
const workspaceMintSchema = z.extend(rootMintSchema, { target_workspace_id: z.int() });

async function authenticateMint(
  { nativeSessions }: Authority,
  request: Request,
  { root }: ServedHost,
  target: z.infer<typeof rootMintSchema>,
) {
  refuseCookies(request);
  const { session, user } = await nativeSessions.authenticate(root, request);
  const { origin } = new URL(request.url);
  // The texts must be identical, so even a trailing slash in target_origin is refused.
  if (target.target_origin !== origin)
    throw new Refusal(403, "HANDOFF_ORIGIN_MISMATCH", "A code is minted by the origin that it is for");
  // The access token decides the account, and the body only has to agree with it.
  if (target.target_user_hash !== user.userHash)
    throw new Refusal(403, "HANDOFF_USER_MISMATCH", "A code is minted for the account that asks");
  return { nativeSessionId: session.id, userHash: user.userHash, origin };
}

function mint({ records, now }: Authority, owner: Omit<HandoffCode, "code" | "expiresAt">): Response {
  const code = createSecret();
  records.handoffCodes.push({ ...owner, code, expiresAt: now() + CODE_LIFETIME_MS });
  return createSuccess({ code });
}

export const mintRootHandoff: Endpoint = async (authority, request, host) => {
  const target = await parseJsonBody(rootMintSchema, request);
  return mint(authority, await authenticateMint(authority, request, host, target));
};

export const mintWorkspaceHandoff: Endpoint = async (authority, request, host) => {
  const target = await parseJsonBody(workspaceMintSchema, request);
  const owner = await authenticateMint(authority, request, host, target);
  const workspace = authority.directory.findWorkspace(host.label);
  // An unknown workspace leaves undefined on the left, which never equals the required integer.
  // The second condition refuses a workspace under an authority other than its own, such as a
  // regional workspace on its chat origin.
  if (
    workspace?.workspaceId !== target.target_workspace_id ||
    getWorkspaceAuthority(workspace, host.root) !== host.authority
  )
    throw new Refusal(403, "HANDOFF_ORIGIN_MISMATCH", "The workspace is not served on this origin");
  if (!authority.directory.isMember(owner.userHash, workspace.label))
    throw new Refusal(403, "WORKSPACE_ACCESS_DENIED", "The account is not a member of this workspace");
  return mint(authority, owner);
};

const exchangeSchema = z.strictObject({
  code: z.string(),
  exchange_nonce: z.string().check(z.regex(/^[\da-f]{32}$/)),
});

export const exchangeHandoff: Endpoint = async (authority, request, { root, label }) => {
  const { records, now, nativeSessions, browserSessions } = authority;
  // Without a label the host is the authority itself, which takes no cookies here. On a
  // workspace's origin they are let through.
  if (label === undefined) refuseCookies(request);
  if (request.headers.has(MARKER_HEADER))
    throw new Refusal(400, "HANDOFF_MARKER_RECEIVED", `${MARKER_HEADER} must not leave the client`);
  const { code, exchange_nonce: nonce } = await parseJsonBody(exchangeSchema, request);
  const issued = records.handoffCodes.find((one) => one.code === code);
  // This covers an unknown code too, because undefined never equals an origin.
  if (issued?.origin !== new URL(request.url).origin)
    throw new Refusal(400, "HANDOFF_CODE_INVALID", "The code was not minted by this origin");
  // The check comes before the stored cookies are considered, so unlike in the app sign-in, a
  // repeat is also refused once the minute is over.
  if (now() >= issued.expiresAt) throw new Refusal(400, "HANDOFF_CODE_EXPIRED", "The code has expired");
  const { nativeSessionId, userHash, origin } = issued;
  // The account may have signed out since the code was minted, and a browser session made from it
  // would not be live.
  if (!nativeSessions.find(nativeSessionId)!.liveUserHashes.includes(userHash))
    throw new Refusal(401, "UNAUTHORIZED", "The account has signed out");

  // The right side runs only while nothing is stored, so a later repeat neither replaces the
  // cookies nor starts another session.
  issued.redeemed ??= {
    nonce,
    cookies: [
      // The comma in the date trips a client that splits joined Set-Cookie values naively.
      `${DECOY_COOKIE}=1; Path=/; Expires=Fri, 01 Jan 2100 00:00:00 GMT; Secure`,
      await browserSessions.create(root, { nativeSessionId, userHash, origin }),
    ],
  };
  if (issued.redeemed.nonce !== nonce) throw new Refusal(400, "HANDOFF_CODE_USED", "The code has been used");
  const response = createSuccess({});
  // Each cookie needs a header of its own. Using set in place of append would keep only the last
  // one.
  for (const cookie of issued.redeemed.cookies) response.headers.append("set-cookie", cookie);
  return response;
};
