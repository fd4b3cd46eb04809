import type { ChildProcess } from "node:child_process";

const WATCH_MAX_RESTARTS = 5;
const MAX_RESTART_DELAY_MS = 300_000;

export interface HelperWatchOptions {
  /** Starts the helper with all three standard streams piped. */
  readonly spawn: () => ChildProcess | Promise<ChildProcess>;
  /** Receives the complete lines of each chunk of output, trimmed. */
  readonly onLines: (lines: readonly string[]) => void;
  /** Called when the helper has exited or could not be started. Return false to keep it from being restarted. */
  readonly onEnd: (error?: unknown) => boolean;
  /** Called when the helper has exited too often to be restarted again. */
  readonly onGiveUp: () => void;
  readonly maxLineLength: number;
  /** The delay before the first restart. It doubles each time. */
  readonly restartBaseMs: number;
  /** A run of this length resets the number of restarts. */
  readonly healthyRunMs: number;
}

/** Keeps a native helper running that prints a line whenever something changes. */
export class HelperWatch {
  readonly #options: HelperWatchOptions;
  #child: ChildProcess | undefined;
  #restarts = 0;
  #restartTimer: NodeJS.Timeout | undefined;
  #isStopped = false;

  constructor(options: HelperWatchOptions) {
    this.#options = options;
    this.#launch();
  }

  /** Nothing is reported after this. The helper exits when its standard input closes, unless it hangs. */
  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#restartTimer);
    this.#child?.stdin?.end();
    this.#child?.kill();
    this.#child = undefined;
  }

  #launch(): void {
    const startedAt = Date.now();
    try {
      const spawned = this.#options.spawn();
      if (spawned instanceof Promise) {
        spawned.then(
          (child) => this.#follow(child, startedAt),
          (error) => this.#end(startedAt, error),
        );
      } else {
        this.#follow(spawned, startedAt);
      }
    } catch (error) {
      // `spawn` throws synchronously on Windows if the executable is corrupt or blocked.
      this.#end(startedAt, error);
    }
  }

  #follow(child: ChildProcess, startedAt: number): void {
    const end = (error?: unknown) => {
      if (child !== this.#child) return;
      this.#child = undefined;
      this.#end(startedAt, error);
    };
    child.on("exit", () => end());
    child.on("error", end);
    child.stdin?.on("error", () => {});
    child.stderr?.resume();
    if (this.#isStopped) {
      child.stdin?.end();
      child.kill();
      return;
    }
    this.#child = child;

    let pending = "";
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      if (child !== this.#child) return;
      const lines = (pending + text).split("\n");
      pending = lines.pop()!;
      if (pending.length > this.#options.maxLineLength) {
        pending = "";
        child.kill("SIGKILL");
      }
      if (lines.length > 0) this.#options.onLines(lines.map((line) => line.trim()));
    });
  }

  #end(startedAt: number, error?: unknown): void {
    if (this.#isStopped || !this.#options.onEnd(error)) return;
    const { healthyRunMs, restartBaseMs } = this.#options;
    if (Date.now() - startedAt >= healthyRunMs) this.#restarts = 0;
    if (this.#restarts === WATCH_MAX_RESTARTS) {
      this.#options.onGiveUp();
      return;
    }
    const delay = Math.min(MAX_RESTART_DELAY_MS, restartBaseMs * 2 ** this.#restarts);
    this.#restarts += 1;
    this.#restartTimer = setTimeout(() => this.#launch(), delay);
  }
}
