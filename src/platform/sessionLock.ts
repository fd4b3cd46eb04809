import { type ChildProcess, spawn } from "node:child_process";
import { powerMonitor } from "electron";
import { runEvery } from "../lang/backgroundTimer.ts";
import { listenTo } from "../lang/listenTo.ts";
import { MS_PER_MINUTE } from "../lang/time.shared.ts";
import type { Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { callDBus, readDBusFlag } from "./dbus.ts";
import { HelperWatch } from "./nativeHelpers/helperWatch.ts";

/*
 * Electron has no 'lock-screen' event on Linux. There, most desktops tell logind that they are locked, some only
 * emit their screen saver's signal, and xscreensaver is known only to `getSystemIdleState`, which must be polled.
 */

const logger = createLogger("app");

const IDLE_STATE_POLL_MS = 5000;

const LOGIND = { bus: "system", service: "org.freedesktop.login1", path: "/org/freedesktop/login1" } as const;
const LOGIND_SESSION = `${LOGIND.service}.Session`;

const SCREEN_SAVER_SIGNALS = ["freedesktop", "gnome", "cinnamon", "mate", "xfce"].map(
  (desktop) => `type='signal',interface='org.${desktop}.ScreenSaver',member='ActiveChanged'`,
);

interface SessionLockListeners {
  /** May be called more than once for one lock, and when a watch begins in a locked session. */
  readonly onLock: () => void;
  readonly onUnlock?: () => void;
}

/** Watches the lock screen while it is active. Keep it inactive otherwise: on Linux it runs two programs. */
export class SessionLockWatch {
  readonly #listeners: SessionLockListeners;
  #stop: Undo | undefined;

  constructor(listeners: SessionLockListeners) {
    this.#listeners = listeners;
  }

  setActive(isActive: boolean): void {
    if (isActive) {
      this.#stop ??=
        process.platform === "linux" ? watchLinux(this.#listeners) : watchEvents(this.#listeners);
    } else {
      this.#stop?.();
      this.#stop = undefined;
    }
  }
}

export async function isSessionLocked(): Promise<boolean> {
  if (isSystemSessionLocked()) return true;
  return process.platform === "linux" && (await readLockedHint().catch(() => false));
}

/** Answers at once, but on Linux most desktops tell only logind that they are locked. */
export function isSystemSessionLocked(): boolean {
  try {
    return powerMonitor.getSystemIdleState(1) === "locked";
  } catch {
    return false;
  }
}

function watchEvents({ onLock, onUnlock = () => {} }: SessionLockListeners): Undo {
  const power = listenTo(powerMonitor);
  power.on("lock-screen", onLock);
  power.on("unlock-screen", onUnlock);
  return power.stop;
}

function watchLinux({ onLock, onUnlock = () => {} }: SessionLockListeners): Undo {
  const stopping = new AbortController();
  const { signal } = stopping;
  const report = (isLocked: boolean) => {
    if (!signal.aborted) (isLocked ? onLock : onUnlock)();
  };

  const getLogindArguments = async () => {
    const session = await findSession();
    return ["monitor", "--system", "--dest", LOGIND.service, "--object-path", session];
  };
  const logind = watchTool("gdbus", getLogindArguments, async (line) => {
    // Printed once gdbus has subscribed to the signals: from now on, no change is missed.
    if (line.startsWith("The name ") && (await isSessionLocked())) report(true);
    // A locker such as swaylock sets no hint, but is often started by the Lock signal.
    if (line.includes("'LockedHint': <true>") || line.endsWith(`${LOGIND_SESSION}.Lock ()`)) report(true);
    if (line.includes("'LockedHint': <false>")) report(false);
  });
  const screenSavers = watchTool(
    "dbus-monitor",
    () => ["--session", ...SCREEN_SAVER_SIGNALS],
    (line) => {
      if (line === "boolean true") report(true);
      if (line === "boolean false") report(false);
    },
  );

  let wasLocked = false;
  runEvery(IDLE_STATE_POLL_MS, signal, () => {
    const isLocked = isSystemSessionLocked();
    if (isLocked !== wasLocked) report(isLocked);
    wasLocked = isLocked;
  });
  return () => {
    stopping.abort();
    logind.stop();
    screenSavers.stop();
  };
}

function watchTool(
  tool: string,
  getArguments: () => readonly string[] | Promise<readonly string[]>,
  onLine: (line: string) => void,
): HelperWatch {
  return new HelperWatch({
    spawn: async () => endWithProcess(spawn(tool, await getArguments(), { stdio: "pipe" })),
    onLines(lines) {
      for (const line of lines) onLine(line);
    },
    onEnd: () => true,
    onGiveUp: () => logger.warn(`${tool} does not keep running; a locked screen may go unnoticed`),
    maxLineLength: 65_536,
    restartBaseMs: 1000,
    healthyRunMs: MS_PER_MINUTE,
  });
}

/** These programs do not notice that their input has closed, and would outlive an `app.exit`. */
function endWithProcess(child: ChildProcess): ChildProcess {
  const kill = () => child.kill();
  process.once("exit", kill);
  child.once("close", () => process.off("exit", kill));
  return child;
}

/** The session's object path. Programs that systemd starts for the desktop have no XDG_SESSION_ID. */
async function findSession(): Promise<string> {
  const answer = await callDBus(LOGIND, `${LOGIND.service}.Manager.GetSession`, "auto");
  const [, session] = /'(\/.+)'/.exec(answer) ?? [];
  if (!session) throw new Error("logind knows no session of this user");
  return session;
}

async function readLockedHint(): Promise<boolean> {
  return readDBusFlag({ ...LOGIND, path: await findSession() }, LOGIND_SESSION, "LockedHint");
}
