/*
 * Keeps the service's state in one JSON file. openRecords merges the file's content over fresh
 * defaults and returns the live object together with save(). Other code changes the arrays in
 * place and then calls save(), which compares the new text with the last one and writes if they
 * differ.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import type { AppSignInCode } from "./authority/appSignIn.ts";
import type { BrowserSession } from "./authority/browserSessions.ts";
import type { HandoffCode } from "./authority/handoffApi.ts";
import type { LogoutRequest } from "./authority/nativeLogout.ts";
import type { NativeSession, Revocation, Rotation } from "./authority/nativeSessions.ts";
import type { SigningKey } from "./authority/tokenSigner.ts";
import { createSampleDirectory, type DirectoryRecords } from "./directory.ts";
import type { CalendarEntry } from "./meetings/calendar.ts";
import { createSampleMeetings, type Meeting } from "./meetings/meetings.ts";
import type { MemberRecord } from "./notifier/member.ts";

/** Everything that the service remembers, as plain JSON. */
export interface Records extends DirectoryRecords {
  /** The last one signs. */
  readonly keys: SigningKey[];
  readonly appSignInCodes: AppSignInCode[];
  readonly sessions: NativeSession[];
  readonly rotations: Rotation[];
  readonly revocations: Revocation[];
  readonly logoutRequests: LogoutRequest[];
  readonly handoffCodes: HandoffCode[];
  readonly browserSessions: BrowserSession[];
  readonly members: MemberRecord[];
  readonly meetings: Meeting[];
  readonly calendar: CalendarEntry[];
}

/** Loads the records from `file`. Without a file they start from the sample data and are never saved. */
export function openRecords(file: string | undefined): { records: Records; save(): void } {
  let saved = file && existsSync(file) ? readFileSync(file, "utf8") : "{}";
  // The file's fields come last and replace the defaults whole, without merging lists. A field
  // that an older file lacks keeps its default.
  const records: Records = {
    ...createSampleDirectory(),
    keys: [],
    appSignInCodes: [],
    sessions: [],
    rotations: [],
    revocations: [],
    logoutRequests: [],
    handoffCodes: [],
    browserSessions: [],
    members: [],
    meetings: createSampleMeetings(),
    calendar: [],
    ...JSON.parse(saved),
  };
  return {
    records,
    save() {
      if (!file) return;
      const text = JSON.stringify(records);
      if (text === saved) return;
      // Writing to a second file and renaming it leaves the old records intact if the write breaks
      // off. The mode keeps the keys readable by the owner alone.
      writeFileSync(`${file}.new`, text, { mode: 0o600 });
      renameSync(`${file}.new`, file);
      // Set after the rename, so a failed write is tried again at the next save.
      saved = text;
    },
  };
}
