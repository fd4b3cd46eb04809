import { spawn } from "node:child_process";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { waitAtMost } from "../../../lang/waitAtMost.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { HelperWatch } from "../../../platform/nativeHelpers/helperWatch.ts";
import type { ActiveInputProcess } from "../detectedMeeting.ts";
import {
  getOwnershipArguments,
  MIC_CHECK_MAX_OUTPUT_BYTES,
  type MicCheckHelper,
  type MicCheckOutput,
  parseMicCheckOutput,
} from "./micCheck.ts";

const logger = createLogger("external-meeting/detector");

const MIC_WATCH_FIRST_ANSWER_WAIT_MS = 1500;

type Status = MicCheckOutput["status"];

/** Lists the applications that use the microphone on macOS, from a running helper if there is one. */
export class MacMicrophoneProbe {
  readonly #helper: MicCheckHelper;
  #isNativeOwnershipDetectionUnsupported = false;
  #lastStatus: Status | undefined;
  #onChange: (() => void) | undefined;
  #watch: HelperWatch | undefined;
  /** The running helper's latest answer. */
  #latest: MicCheckOutput | undefined;
  /** Settles when a helper that is starting has answered or failed. */
  #firstAnswer: PromiseWithResolvers<void> | undefined;

  constructor(helper: MicCheckHelper) {
    this.#helper = helper;
  }

  /** True once the helper has reported that this version of macOS is unsupported. */
  get isNativeOwnershipDetectionUnsupported(): boolean {
    return this.#isNativeOwnershipDetectionUnsupported;
  }

  /** Keeps a helper running, and calls `onChange` for each of its answers. */
  startMicWatch(onChange: () => void): void {
    this.#onChange = onChange;
    if (this.#isNativeOwnershipDetectionUnsupported) return;
    this.#watch ??= new HelperWatch({
      spawn: async () => {
        this.#firstAnswer = Promise.withResolvers();
        const path = await this.#helper.ensureMicCheckBinary();
        return spawn(path, [...getOwnershipArguments(), "--watch"], { stdio: "pipe" });
      },
      onLines: (lines) => {
        const answers = lines.flatMap((line) => parseMicCheckOutput(line) ?? []);
        if (answers.length === 0) return;
        this.#latest = answers.at(-1);
        this.#settleFirstAnswer();
        this.#onChange?.();
      },
      onEnd: (error) => this.#endWatch(error),
      onGiveUp: () => {
        this.#watch = undefined;
        logger.debug("mic-check watch keeps exiting; polling with one-shot probes instead");
      },
      maxLineLength: MIC_CHECK_MAX_OUTPUT_BYTES,
      restartBaseMs: 1000,
      healthyRunMs: MS_PER_MINUTE,
    });
  }

  disposeMicWatch(): void {
    this.#onChange = undefined;
    this.#watch?.stop();
    this.#watch = undefined;
    this.#latest = undefined;
    this.#settleFirstAnswer();
  }

  #endWatch(error: unknown): boolean {
    const status = this.#latest?.status;
    this.#latest = undefined;
    this.#settleFirstAnswer();
    if (error) logger.debug("mic-check watch failed", errorLogFields(error));
    if (status !== "unsupported") return true;
    this.#isNativeOwnershipDetectionUnsupported = true;
    this.#watch = undefined;
    return false;
  }

  #settleFirstAnswer(): void {
    this.#firstAnswer?.resolve();
    this.#firstAnswer = undefined;
  }

  /** Resolves to undefined if the helper returns no list. */
  async detectMacInputProcesses(): Promise<readonly ActiveInputProcess[] | undefined> {
    if (this.#firstAnswer) await waitAtMost(this.#firstAnswer.promise, MIC_WATCH_FIRST_ANSWER_WAIT_MS);
    const answer = this.#latest?.status === "ok" ? this.#latest : await this.#runOnce();
    if (!answer) return undefined;
    this.#logMicCheckStatusChange(answer.status);
    if (answer.status === "unsupported") this.#isNativeOwnershipDetectionUnsupported = true;
    return answer.status === "ok" ? answer.processes : undefined;
  }

  async #runOnce(): Promise<MicCheckOutput | undefined> {
    try {
      const answer = parseMicCheckOutput(await this.#helper.run(getOwnershipArguments()));
      if (answer) return answer;
      this.#logMicCheckStatusChange("error", "mic-check returned an invalid response");
    } catch (error) {
      this.#logMicCheckStatusChange("error", "mic-check invocation failed", errorLogFields(error));
    }
    return undefined;
  }

  #logMicCheckStatusChange(
    status: Status,
    failure = "mic-check failed to inspect CoreAudio input owners",
    ...details: object[]
  ): void {
    if (status === this.#lastStatus) return;
    this.#lastStatus = status;
    if (status === "error") logger.error(failure, ...details);
    else if (status === "ok") logger.debug("mic-check process-level detection is available");
    else logger.debug("Process-level CoreAudio input ownership is unavailable on this macOS version");
  }
}
