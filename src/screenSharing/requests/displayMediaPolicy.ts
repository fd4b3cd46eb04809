import { app, type Session, session } from "electron";

type DisplayMediaRequestHandler = NonNullable<Parameters<Session["setDisplayMediaRequestHandler"]>[0]>;

/**
 * Sets the display-media handler of all sessions, and denies every other permission. A session that needs
 * permissions gets its own handlers afterwards: 'session-created' is emitted before `fromPartition` returns.
 */
export function installDisplayMediaSessionPolicy(
  handleDisplayMediaRequest: DisplayMediaRequestHandler,
): void {
  const configured = new WeakSet<Session>();
  const configureMediaSession = (target: Session) => {
    if (configured.has(target)) return;
    configured.add(target);
    target.setDisplayMediaRequestHandler(handleDisplayMediaRequest);
    target.setPermissionCheckHandler(() => false);
    target.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  };
  configureMediaSession(session.defaultSession);
  app.on("session-created", configureMediaSession);
}
