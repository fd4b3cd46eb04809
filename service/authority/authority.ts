import { Clips } from "../clips/clips.ts";
import { Directory } from "../directory.ts";
import type { ServedHost } from "../environments.ts";
import { Meetings } from "../meetings/meetings.ts";
import { Members } from "../notifier/members.ts";
import type { Records } from "../savedRecords.ts";
import { BrowserSessions } from "./browserSessions.ts";
import { NativeSessions } from "./nativeSessions.ts";
import { Refusal } from "./refusal.ts";
import { TokenSigner } from "./tokenSigner.ts";

/*
 * The sign-in authority. It shares only host names, the client id and the successor label with src/, so that
 * a mistake in the application cannot be mirrored here.
 */

export interface RefusedRequest {
  readonly url: string;
  readonly status: number;
  readonly key: string;
  readonly message: string;
}

/** The state that all endpoints and pages work on. */
export interface Authority {
  readonly records: Records;
  readonly directory: Directory;
  readonly members: Members;
  readonly meetings: Meetings;
  readonly clips: Clips;
  readonly signer: TokenSigner;
  readonly nativeSessions: NativeSessions;
  readonly browserSessions: BrowserSessions;
  readonly refusals: RefusedRequest[];
  clockShiftMs: number;
  isDeferringLogouts: boolean;
  now(): number;
}

/** Answers a request, or throws a `Refusal`. */
export type Endpoint = (
  authority: Authority,
  request: Request,
  host: ServedHost,
  /** The decoded ":name" segments of the endpoint's path. */
  parameters: Readonly<Record<string, string>>,
) => Response | Promise<Response>;

export async function createAuthority(records: Records): Promise<Authority> {
  const now = () => Date.now() + authority.clockShiftMs;
  const signer = new TokenSigner(records.keys, now);
  const nativeSessions = new NativeSessions(records, signer);
  const directory = new Directory(records);
  const authority: Authority = {
    records,
    directory,
    members: new Members(records.members, directory),
    meetings: new Meetings(records),
    clips: new Clips(),
    signer,
    nativeSessions,
    browserSessions: new BrowserSessions(records, signer, nativeSessions),
    refusals: [],
    clockShiftMs: 0,
    isDeferringLogouts: false,
    now,
  };
  if (records.keys.length === 0) await signer.rotateKey();
  return authority;
}

/** Keeps a refusal's reason for tests, and returns the refusal. Throws any other error. */
export function recordRefusal({ refusals }: Authority, url: string, error: unknown): Refusal {
  if (!(error instanceof Refusal)) throw error;
  const { status, key, message } = error;
  refusals.push({ url, status, key, message });
  return error;
}
