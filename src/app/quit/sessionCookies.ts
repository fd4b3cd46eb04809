import { app, type Session } from "electron";

const sessions = new Set<Session>();

/** Must be called before Electron is ready, because there is no API to list existing sessions. */
export function trackSessions(): void {
  app.on("session-created", (created) => sessions.add(created));
}

/** Chromium writes cookies to disk only every 30 seconds, and workspaces need them to stay signed in. */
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
