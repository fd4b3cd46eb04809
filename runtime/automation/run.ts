import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { type RuntimeSettings, SETTINGS_VARIABLE } from "../settings.ts";

/** The settings that have no default, and any other. */
export type GivenSettings = Pick<RuntimeSettings, "appPath" | "appData"> & Partial<RuntimeSettings>;

export interface Exit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** The application on the stand-in, with every process that comes of it. */
export interface Run {
  /** The first one. */
  readonly process: ChildProcess;
  /** How the first one ended, once it and all that took its place are gone. */
  readonly exited: Exit | undefined;
  readonly exit: Promise<Exit>;
  /** What all its processes have printed so far. */
  readonly output: string;
  /** As Ctrl+C does: whoever runs now quits the way a user's quit does. */
  interrupt(): void;
  /** Ends the application in the middle of whatever it does. Its browsers write what they were told to keep. */
  kill(): void;
  /** Ends whatever is left of it, without asking. */
  end(): void;
}

const path = (name: string) => fileURLToPath(new URL(name, import.meta.url));

const ARGUMENTS = [
  "--import",
  path("exitWithParent.ts"),
  "--import",
  path("../register.ts"),
  path("../launch.ts"),
];

function kill(id: number): void {
  try {
    process.kill(id, "SIGKILL");
  } catch {
    // It is gone already.
  }
}

/** They end with the application, a moment later, and until then they write into its folder. */
function findBrowsers(appData: string): number[] {
  const profile = `--user-data-dir=${appData}/`;
  const processes = existsSync("/proc") ? readdirSync("/proc").filter((name) => /^\d+$/.test(name)) : [];
  return processes.map(Number).filter((id) => {
    try {
      return readFileSync(`/proc/${id}/cmdline`, "utf8").includes(profile);
    } catch {
      return false;
    }
  });
}

const runs = new Set<Run>();
process.once("exit", () => {
  for (const run of runs) run.end();
});

export function startRun(settings: GivenSettings, environment: Readonly<Record<string, string>>): Run {
  const child = spawn(process.execPath, ARGUMENTS, {
    env: { ...environment, [SETTINGS_VARIABLE]: JSON.stringify(settings) },
    stdio: ["ignore", "pipe", "pipe", "ipc"],
    // A group of its own, so that nothing the application has started can be left behind.
    detached: true,
  });
  let output = "";
  for (const stream of [child.stdout!, child.stderr!]) {
    stream.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
  }

  let exited: Exit | undefined;
  const ended = new Promise<Exit>((resolve, reject) => {
    child.once("error", reject);
    child.once("exit", (code, signal) => resolve({ code, signal }));
  });
  // Whoever takes its place takes over the channel as well.
  const disconnected = new Promise<void>((resolve) => child.once("disconnect", resolve));
  const exit = Promise.all([ended, disconnected]).then(([how]) => {
    exited = how;
    runs.delete(run);
    endGroup();
    return how;
  });
  // Later on, its number may be somebody else's.
  const endGroup = () => child.pid && kill(-child.pid);

  const run: Run = {
    process: child,
    exit,
    get exited() {
      return exited;
    },
    get output() {
      return output;
    },
    interrupt() {
      if (child.connected) child.send("SIGINT");
    },
    kill() {
      if (!exited) endGroup();
    },
    end() {
      run.kill();
      for (const browser of findBrowsers(settings.appData)) kill(browser);
    },
  };
  runs.add(run);
  return run;
}
