import type { Records } from "../savedRecords.ts";
import { findUser, type User } from "../users.ts";
import { createIdentities, type NativeSessions, REFRESH_LIFETIME_SECONDS } from "./nativeSessions.ts";
import { Refusal, readCookies } from "./refusal.ts";
import { createSessionId } from "./secrets.ts";
import type { TokenSigner } from "./tokenSigner.ts";

export const REFRESH_COOKIE = "zorbel_refresh_token";
/** Sent along with every handed-off session. A client that keeps more than the refresh cookie sends it back. */
export const DECOY_COOKIE = "palvix_handoff_decoy";

/** A web page's session: one account on one origin. */
export interface BrowserSession {
  readonly id: string;
  /** The session that it was handed off from. Absent if the user signed in on the web. */
  readonly nativeSessionId?: string;
  readonly userHash: string;
  readonly origin: string;
  readonly token: string;
  hasEnded: boolean;
}

export class BrowserSessions {
  readonly #records: Records;
  readonly #signer: TokenSigner;
  readonly #nativeSessions: NativeSessions;

  constructor(records: Records, signer: TokenSigner, nativeSessions: NativeSessions) {
    this.#records = records;
    this.#signer = signer;
    this.#nativeSessions = nativeSessions;
  }

  /** Starts a session and returns the Set-Cookie value that holds it. */
  async create(
    root: string,
    owner: Pick<BrowserSession, "nativeSessionId" | "userHash" | "origin">,
  ): Promise<string> {
    const id = createSessionId();
    const claims = { sid: id, jti: createIdentities([findUser(owner.userHash)!]) };
    const token = await this.#signer.sign("browser", root, REFRESH_LIFETIME_SECONDS, claims);
    this.#records.browserSessions.push({ id, ...owner, token, hasEnded: false });
    const secure = owner.origin.startsWith("https:") ? "; Secure" : "";
    const attributes = `Path=/; Max-Age=${REFRESH_LIFETIME_SECONDS}; HttpOnly; SameSite=Lax${secure}`;
    return `${REFRESH_COOKIE}=${token}; ${attributes}`;
  }

  isLive({ hasEnded, nativeSessionId, userHash }: BrowserSession): boolean {
    if (hasEnded) return false;
    if (nativeSessionId === undefined) return true;
    return this.#nativeSessions.find(nativeSessionId)!.liveUserHashes.includes(userHash);
  }

  /** Returns the live session of the request's origin that its cookie proves, if there is one. */
  async identify(root: string, request: Request): Promise<(BrowserSession & { user: User }) | undefined> {
    if (readCookies(request, DECOY_COOKIE).length > 0)
      throw new Refusal(400, "DECOY_COOKIE_RECEIVED", "A handoff's other cookies must not be stored");
    // With two cookies of this name, a real server would pick either one.
    const [token, ...others] = readCookies(request, REFRESH_COOKIE);
    if (!token || others.length > 0) return undefined;
    const claims = await this.#signer.verify<{ sid: string }>("browser", root, token).catch(() => undefined);
    const session = this.#records.browserSessions.find(({ id }) => id === claims?.sid);
    if (session?.origin !== new URL(request.url).origin || !this.isLive(session)) return undefined;
    return { ...session, user: findUser(session.userHash)! };
  }
}
