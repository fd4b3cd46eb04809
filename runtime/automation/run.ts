import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { fileURLToPath } from "node:url";
import { findProcesses } from "../processList.ts";
import { COMPILE_CACHE, RUN_SWITCH, type RuntimeSettings, SETTINGS_VARIABLE } from "../settings.ts";

/** Runtime settings in which only those without a default are required. */
export type RunSettings = Pick<RuntimeSettings, "appPath" | "appData"> & Partial<RuntimeSettings>;

export interface Exit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** A run of the application on the stand-in, including its child processes and relaunches. */
export interface Run {
  /** The initial process. */
  readonly process: ChildProcess;
  /** The exit status of the initial process. Set once all relaunched processes have exited too. */
  readonly exited: Exit | undefined;
  readonly exit: Promise<Exit>;
  /** The stdout and stderr of all its processes so far. */
  readonly output: string;
  /** Sends SIGINT to the current process, like Ctrl+C, which starts a normal quit. */
  interrupt(): void;
  /** Kills the application with SIGKILL. Its Chromium processes still get to write their data to disk. */
  kill(): void;
  /** Kills the application and any of its Chromium processes that are still running. */
  end(): void;
}

// `--import` takes URLs: it would read a Windows drive letter as a scheme.
const ARGUMENTS = [
  "--import",
  import.meta.resolve("./exitWithParent.ts"),
  "--import",
  import.meta.resolve("../register.ts"),
  fileURLToPath(import.meta.resolve("../launch.ts")),
];

function kill(id: number): void {
  try {
    process.kill(id, "SIGKILL");
  } catch {
    // The process has already exited.
  }
}

const runs = new Set<Run>();
process.once("exit", () => {
  for (const run of runs) run.end();
});

export function startRun(settings: RunSettings, environment: Readonly<Record<string, string>>): Run {
  const id = randomUUID();
  const child = spawn(process.execPath, ARGUMENTS, {
    env: { ...environment, ...COMPILE_CACHE, [SETTINGS_VARIABLE]: JSON.stringify({ ...settings, run: id }) },
    stdio: ["ignore", "pipe", "pipe", "ipc"],
    // Start a new process group, so that the application can be killed together with its children.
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
  // A relaunched process inherits the IPC channel, so it closes only when the last process has exited.
  const disconnected = new Promise<void>((resolve) => child.once("disconnect", resolve));
  const exit = Promise.all([ended, disconnected]).then(([status]) => {
    exited = status;
    runs.delete(run);
    killGroup();
    return status;
  });
  // Must not be called after the run has exited, because the pid may have been reused.
  const killGroup = () => child.pid && kill(process.platform === "win32" ? child.pid : -child.pid);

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
      if (!exited) killGroup();
    },
    end() {
      run.kill();
      // They exit shortly after the application, and write to `appData` until then. Each leads its own group.
      for (const browser of findProcesses(RUN_SWITCH + id)) kill(-browser);
    },
  };
  runs.add(run);
  return run;
}
