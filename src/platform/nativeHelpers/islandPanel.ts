import { type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import type { Rectangle } from "electron";
import { isRecord, tryParseJson } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { resolveNativeHelper } from "./macHelper.ts";

const logger = createLogger("call-island/panel");

const MAX_LINE_LENGTH = 512;
const MAX_RESTARTS = 3;

/** A press or release of a mouse button, in screen coordinates. */
export interface PanelPress {
  readonly kind: "down" | "up";
  readonly x: number;
  readonly y: number;
}

interface IslandPanelListeners {
  onPress(press: PanelPress): void;
  onReadyChange(): void;
}

type Helper = ChildProcessByStdio<Writable, Readable, null>;

/**
 * Drives the macOS helper that lays an invisible panel over the call island. The panel catches clicks without
 * activating Zorbel, which a window of ours can't. Without the helper, `isReady` stays false.
 */
export class IslandPanel {
  readonly #listeners: IslandPanelListeners;
  #helper: Helper | undefined;
  #isReady = false;
  #isDisposed = false;
  #restarts = 0;
  /** The last command, so that it is not sent twice, and is sent again to a helper that has restarted. */
  #command = "hide";
  #lastSentKey = "";

  constructor(listeners: IslandPanelListeners) {
    this.#listeners = listeners;
    void this.#start();
  }

  get isReady(): boolean {
    return this.#isReady;
  }

  show({ x, y, width, height }: Rectangle): void {
    this.#send(`frame ${x} ${y} ${width} ${height}`);
  }

  hide(): void {
    this.#send("hide");
  }

  dispose(): void {
    const helper = this.#helper;
    this.#isDisposed = true;
    this.#isReady = false;
    this.#helper = undefined;
    try {
      helper?.stdin.end("quit\n");
    } catch {
      helper?.kill();
    }
  }

  async #start(): Promise<void> {
    try {
      const binary = await resolveNativeHelper("island-panel", "islandPanel");
      if (this.#isDisposed) return;
      const helper = spawn(binary, [], { stdio: ["pipe", "pipe", "ignore"] });
      this.#helper = helper;
      // A failed start emits only 'error', and a helper that ran emits only 'exit'.
      helper.once("error", (error) => this.#end(helper) && this.#giveUp(error));
      helper.once("exit", () => this.#end(helper) && this.#restart());
      helper.stdin.on("error", () => {});
      this.#readLines(helper);
    } catch (error) {
      this.#giveUp(error);
    }
  }

  #giveUp(error: unknown): void {
    logger.warn("Island panel helper unavailable; the island takes the mouse itself", error);
  }

  #restart(): void {
    this.#restarts += 1;
    if (this.#restarts <= MAX_RESTARTS) void this.#start();
    else logger.warn("Island panel helper kept exiting; the island takes the mouse itself");
  }

  /** Returns false if the helper is not the current one. */
  #end(helper: Helper): boolean {
    if (helper !== this.#helper) return false;
    const wasReady = this.#isReady;
    this.#helper = undefined;
    this.#isReady = false;
    if (wasReady) this.#listeners.onReadyChange();
    return true;
  }

  #readLines(helper: Helper): void {
    let pending = "";
    helper.stdout.setEncoding("utf8").on("data", (text: string) => {
      const lines = (pending + text).split("\n");
      pending = lines.pop()!;
      if (pending.length > MAX_LINE_LENGTH) pending = "";
      for (const line of lines) {
        if (line.length <= MAX_LINE_LENGTH && helper === this.#helper) this.#receive(tryParseJson(line));
      }
    });
  }

  #receive(event: unknown): void {
    if (!isRecord(event)) return;
    const { e: kind, x, y } = event;
    if (kind === "ready") {
      this.#isReady = true;
      this.#lastSentKey = "";
      if (this.#command !== "hide") this.#send(this.#command);
      this.#listeners.onReadyChange();
    } else if ((kind === "down" || kind === "up") && typeof x === "number" && typeof y === "number") {
      this.#listeners.onPress({ kind, x, y });
    }
  }

  #send(command: string): void {
    this.#command = command;
    if (!this.#isReady || !this.#helper?.stdin.writable || command === this.#lastSentKey) return;
    this.#lastSentKey = command;
    this.#helper.stdin.write(`${command}\n`, (error) => {
      if (error) logger.warn("Failed to write to the island panel helper", error);
    });
  }
}
