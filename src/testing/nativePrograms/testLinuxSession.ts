import { appendFileSync, existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { TestContext } from "node:test";

const SESSION = "/org/freedesktop/login1/session/_32";

/**
 * Answers as `gdbus` does for logind, where `call` reads the session and `monitor` follows its signals, and for the
 * desktop's tray.
 */
const GDBUS = `#!/bin/sh
case "$*" in
  *StatusNotifierWatcher*)
    [ -e "$0.tray" ] && exec echo "(<true>,)"
    touch "$0.tray-missed"
    echo "Error: GDBus.Error:org.freedesktop.DBus.Error.ServiceUnknown: The name is not activatable" >&2
    exit 1
    ;;
  *GetSession*) echo "(objectpath '${SESSION}',)" ;;
  call*) echo "(<$(cat "$0.hint")>,)" ;;
  *)
    next=$(($(wc -l < "$0.signals") + 1))
    echo "The name org.freedesktop.login1 is owned by :1.5"
    exec tail -n "+$next" -f "$0.signals"
    ;;
esac
`;

const DBUS_MONITOR = `#!/bin/sh
exec tail -n +1 -f "$0.signals"
`;

/** A Linux session that can be locked, for a process with this `PATH`. */
export function createLinuxSession() {
  const folder = mkdtempSync(path.join(tmpdir(), "zorbel-session-"));
  const [gdbus, dbusMonitor] = [path.join(folder, "gdbus"), path.join(folder, "dbus-monitor")];
  writeFileSync(gdbus, GDBUS, { mode: 0o755 });
  writeFileSync(dbusMonitor, DBUS_MONITOR, { mode: 0o755 });
  for (const tool of [gdbus, dbusMonitor]) writeFileSync(`${tool}.signals`, "");

  const setHint = (isLocked: boolean) => writeFileSync(`${gdbus}.hint`, String(isLocked));
  const emitFromSession = (signal: string) =>
    appendFileSync(`${gdbus}.signals`, `${SESSION}: org.freedesktop.${signal}\n`);
  setHint(false);
  return {
    PATH: `${folder}:${process.env.PATH}`,
    /** Locks the session as most desktops do. */
    setLocked(isLocked: boolean): void {
      setHint(isLocked);
      const changes = `{'LockedHint': <${isLocked}>}`;
      emitFromSession(
        `DBus.Properties.PropertiesChanged ('org.freedesktop.login1.Session', ${changes}, @as [])`,
      );
    },
    /** Emits the signal of `loginctl lock-session`. */
    requestLock: () => emitFromSession("login1.Session.Lock ()"),
    setScreenSaverActive(isActive: boolean): void {
      const member = "interface=org.mate.ScreenSaver; member=ActiveChanged";
      appendFileSync(`${dbusMonitor}.signals`, `signal path=/; ${member}\n   boolean ${isActive}\n`);
    },
    /** Shows a tray on the desktop, which has none at first. */
    addTray: () => writeFileSync(`${gdbus}.tray`, ""),
    /** True once a process has looked for the tray in vain. */
    wasTrayMissed: () => existsSync(`${gdbus}.tray-missed`),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}

function replaceEnvironment(variables: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(process.env)) delete process.env[name];
  Object.assign(process.env, variables);
}

/**
 * Moves this process into a new session with only these variables until the test ends. Changes `process.env` itself,
 * because child processes would not see a mocked one.
 */
export function enterLinuxSession(t: TestContext, variables: NodeJS.ProcessEnv = {}) {
  const session = createLinuxSession();
  const environment = { ...process.env };
  replaceEnvironment({ PATH: session.PATH, ...variables });
  t.after(() => {
    replaceEnvironment(environment);
    session.remove();
  });
  return session;
}
