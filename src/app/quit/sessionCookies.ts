import { app, type Session } from "electron";

const sessions = new Set<Session>();

/** Before the platform is ready: nothing lists the sessions afterwards. */
export function trackSessions(): void {
  app.on("session-created", (created) => sessions.add(created));
}

/** The engine writes cookies only every half minute, and it is by them that a workspace stays signed in. */
export async function flushSessionCookies(): Promise<void> {
  const stored = [...sessions].filter(({ storagePath }) => storagePath !== null);
  const results = await Promise.allSettled(stored.map(flushSession));
  const failure = results.find((result) => result.status === "rejected");
  if (failure) throw failure.reason;
}

async function flushSession(session: Session): Promise<void> {
  await session.cookies.flushStore();
  session.flushStorageData();
}
