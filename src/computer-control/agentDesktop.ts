import { type ChildProcess, spawn } from "node:child_process";
import { access, constants, mkdir } from "node:fs/promises";
import path from "node:path";
import { app } from "electron";
import { isRecord, tryParseJson } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { scrubString } from "../logging/textScrubbing.shared.ts";

const logger = createLogger("computer-control/agent-desktop");

const DEFAULT_TIMEOUT_MS = 20_000;
const MAX_STDOUT_BYTES = 8 * 1024 * 1024;
const MAX_STDERR_LENGTH = 4096;
const MAX_LOGGED_STDERR_LENGTH = 500;
const MAX_ERROR_LENGTH = 600;
const KILL_ESCALATION_MS = 1500;
const EXIT_PIPE_GRACE_MS = 250;

/** A failed action. The agent receives the message. */
class AgentDesktopError extends Error {
  override readonly name = "AgentDesktopError";
  readonly code: string;
  /** True if the same action can be tried again without harm. */
  readonly retrySafe: boolean;
  readonly details: unknown;

  constructor(message: string, code: string, retrySafe = false, details?: unknown) {
    super(message);
    this.code = code;
    this.retrySafe = retrySafe;
    this.details = details;
  }
}

const createStoppedError = () => new AgentDesktopError("Computer control was stopped.", "STOPPED");

export interface RunOptions {
  readonly timeoutMs?: number;
  readonly stdin?: string;
}

/** Runs the native agent-desktop program, once for each action. */
export class AgentDesktop {
  #epoch = 0;
  readonly #running = new Set<ChildProcess>();
  readonly #locate = cacheSuccess(locateExecutable);
  readonly #prepareHome = cacheSuccess(prepareHome);

  isInstalled(): Promise<boolean> {
    return this.#locate().then(
      () => true,
      () => false,
    );
  }

  /** Resolves to the `data` of the JSON envelope that the program prints. */
  async run(
    args: readonly string[],
    { timeoutMs = DEFAULT_TIMEOUT_MS, stdin = "" }: RunOptions = {},
  ): Promise<unknown> {
    const epoch = this.#epoch;
    const [executable, home] = await Promise.all([this.#locate(), this.#prepareHome()]);
    if (epoch !== this.#epoch) throw createStoppedError();

    const child = spawn(executable, args, {
      env: { ...process.env, AGENT_DESKTOP_HOME: home },
      windowsHide: true,
    });
    this.#running.add(child);
    try {
      // Without a free file descriptor there are no pipes, and 'error' follows in the next tick.
      child.stdin?.on("error", () => {}).end(stdin);
      return readEnvelope(await collectOutput(child, timeoutMs, args[0] ?? "command"));
    } finally {
      this.#running.delete(child);
    }
  }

  /** Terminates every running program, and keeps a command that is still locating it from starting it. */
  dispose(): void {
    this.#epoch += 1;
    for (const child of this.#running) terminate(child);
  }
}

function cacheSuccess<Value>(compute: () => Promise<Value>): () => Promise<Value> {
  let cached: Promise<Value> | undefined;
  return () => {
    cached ??= compute().catch((error) => {
      cached = undefined;
      throw error;
    });
    return cached;
  };
}

async function locateExecutable(): Promise<string> {
  const folder = app.isPackaged
    ? process.resourcesPath
    : path.join(app.getAppPath(), "build", "agent-desktop", `${process.platform}-${process.arch}`);
  const executable = path.join(folder, process.platform === "win32" ? "agent-desktop.exe" : "agent-desktop");
  try {
    await access(executable, constants.X_OK);
    return executable;
  } catch (error) {
    // Normal in development, where most people never build the helper.
    if (app.isPackaged) logger.error("agent-desktop is missing", error);
    const message = app.isPackaged
      ? "Computer control is not installed correctly. Reinstall Zorbel."
      : "The agent-desktop helper is missing. Build it into build/agent-desktop/ in the application's folder.";
    throw new AgentDesktopError(message, "NOT_INSTALLED", true);
  }
}

async function prepareHome(): Promise<string> {
  const home = path.join(app.getPath("userData"), "agent-desktop");
  await mkdir(home, { recursive: true, mode: 0o700 });
  return home;
}

function terminate(child: ChildProcess): void {
  if (child.killed) return;
  child.kill();
  // On Windows, `kill` has already ended the process.
  if (process.platform === "win32" || child.exitCode !== null || child.signalCode !== null) return;
  const forceKill = () => child.kill("SIGKILL");
  const timer = setTimeout(forceKill, KILL_ESCALATION_MS).unref();
  // A quit can be faster than the timer, and would leave the program acting on the user's screen.
  process.once("exit", forceKill);
  child.once("exit", () => {
    clearTimeout(timer);
    process.off("exit", forceKill);
  });
}

interface Output {
  readonly stdout: string;
  readonly stderr: string;
  /** Null if a signal ended the process. */
  readonly exitCode: number | null;
}

async function collectOutput(child: ChildProcess, timeoutMs: number, command: string): Promise<Output> {
  const { promise: ended, resolve, reject } = Promise.withResolvers<unknown>();
  const abort = (error: AgentDesktopError) => {
    terminate(child);
    reject(error);
  };
  const timers = [
    setTimeout(() => abort(new AgentDesktopError(`Timed out: ${command}`, "TIMEOUT")), timeoutMs).unref(),
  ];
  const stdout: Buffer[] = [];
  let stdoutBytes = 0;
  let stderr = "";
  child.stdout?.on("data", (chunk: Buffer) => {
    stdout.push(chunk);
    stdoutBytes += chunk.length;
    if (stdoutBytes <= MAX_STDOUT_BYTES) return;
    abort(new AgentDesktopError("The response was too large.", "OUTPUT_TOO_LARGE", true));
  });
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    if (stderr.length < MAX_STDERR_LENGTH) stderr += text;
  });
  child.on("error", reject);
  child.once("close", resolve);
  // An application that the program has launched may keep the pipes open, and then there is no 'close'.
  child.once("exit", () => timers.push(setTimeout(resolve, EXIT_PIPE_GRACE_MS).unref()));
  try {
    await ended;
    return { stdout: Buffer.concat(stdout).toString(), stderr, exitCode: child.exitCode };
  } finally {
    for (const timer of timers) clearTimeout(timer);
    child.stdout?.destroy();
    child.stderr?.destroy();
  }
}

function readEnvelope({ stdout, stderr, exitCode }: Output): unknown {
  const envelope = tryParseJson(stdout.slice(Math.max(0, stdout.indexOf("{"))));
  if (isRecord(envelope) && typeof envelope.ok === "boolean") {
    if (envelope.ok) return envelope.data;
    throw toHelperError(envelope);
  }
  // Scrubbed before it is cut, because a secret that is cut in two is not recognized.
  const warnings = scrubString(stderr.trim()).slice(0, MAX_LOGGED_STDERR_LENGTH);
  if (warnings) logger.debug("[agent-desktop stderr]", warnings);
  if (exitCode === null) throw createStoppedError();
  throw new AgentDesktopError(`agent-desktop exited without a result (code ${exitCode}).`, "INTERNAL");
}

function toHelperError({ command, error }: Record<string, unknown>): AgentDesktopError {
  const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
  const { code, message, suggestion, disposition, details } = isRecord(error)
    ? error
    : ({} as Record<string, unknown>);
  const text =
    [message, suggestion].filter(isText).join(" ") ||
    `agent-desktop ${isText(command) ? command : "command"} failed`;
  const isRetrySafe = isRecord(disposition) && disposition.retry === "safe";
  return new AgentDesktopError(
    text.slice(0, MAX_ERROR_LENGTH),
    isText(code) ? code : "INTERNAL",
    isRetrySafe,
    details,
  );
}
