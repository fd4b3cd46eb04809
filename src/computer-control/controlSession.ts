import { getScreenRecordingStatus } from "../calls/permissions/screenCaptureAccess.ts";
import type { ComputerControlCommand } from "../ipc/contracts/computerControlContracts.shared.ts";
import type { DesktopIpcResult } from "../ipc/contracts.shared.ts";
import { createConcurrencyLimiter } from "../lang/concurrency.shared.ts";
import { getErrorMessage } from "../lang/errors.shared.ts";
import { createListeners } from "../lang/listeners.shared.ts";
import { isHttpUrl } from "../lang/urls.shared.ts";
import { isRecord } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import {
  getComputerControlPlatform,
  isComputerControlPlatform,
} from "../platform/computerControlSupport.shared.ts";
import {
  isComputerControlEnabledAtom,
  setIsComputerControlEnabled,
} from "../state/settings/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import type { CommandRunner } from "./commandRunner.ts";
import { parseComputerControlCommand } from "./controlCommands.ts";
import { getAccessibilityStatus, getPermissionFailure } from "./controlPermissions.ts";

const logger = createLogger("computer-control/session");

const MAX_PENDING_COMMANDS = 8;
const ACTIVITY_LINGER_MS = 20_000;
const STOP_HOLD_MS = 15_000;

/** The agent reads these, so they are not translated. */
const REFUSALS = {
  invalid: "Invalid computer-control command",
  key: "That key or shortcut is not allowed through computer control (it could quit, lock or log out, or is not a known key).",
  noWorkspace: "Computer control needs an open Zorbel workspace.",
  queueFull: "Computer-control command queue is full",
  platform: "Computer control is not available on this system.",
  off: "Computer control is off on this computer. The person can turn it on with the computer button in the Zorbel AI composer.",
  held: "The person pressed Stop. End this task and wait for their next message before using the computer again.",
  locked: "The computer is locked. End this task and wait until the person has unlocked it.",
  stoppedBefore: "The person stopped Zorbel AI before this step ran.",
  stoppedDuring: "The person stopped Zorbel AI before this step finished.",
  noKillSwitch:
    "Zorbel could not reserve its stop shortcut, so it will not take control. Close the app using it and try again.",
};

export type ComputerControlStatus = DesktopIpcResult<"computer-control/get-status">;
type ComputerControlExecuteResult = DesktopIpcResult<"computer-control/execute">;

export interface SessionDependencies {
  readonly runner: Pick<CommandRunner, "dispatch" | "stop" | "isInstalled">;
  /** Must return true before the session turns active. Registers the kill switch. */
  activityGuard(): boolean;
  isSessionLocked(): Promise<boolean>;
  /** Runs a pointer command so that it reaches what lies under the indicator. */
  runWithIndicatorClickThrough<Result>(run: () => Promise<Result>): Promise<Result>;
}

const refuse = (error: string): ComputerControlExecuteResult => ({ ok: false, error });
const isPointerCommand = (command: ComputerControlCommand) => "coordinate" in command || "path" in command;

/** Runs the agent's commands one at a time, and only while the user allows it. */
export class ControlSession {
  readonly #dependencies: SessionDependencies;
  readonly #enqueue = createConcurrencyLimiter(1);
  readonly #statusListeners = createListeners((error) =>
    logger.warn("Computer-control status listener failed", error),
  );
  #isActive = false;
  #activityTimer: NodeJS.Timeout | undefined;
  #stoppedUntil = 0;
  #pendingCommands = 0;
  /** Incremented by every stop, which voids the commands admitted before it. */
  #generation = 0;
  #isComputerControlShutdownPending = false;

  readonly subscribeStatus = this.#statusListeners.add;
  readonly publishStatus = this.#statusListeners.notify;

  constructor(dependencies: SessionDependencies) {
    this.#dependencies = dependencies;
  }

  get isComputerControlShutdownPending(): boolean {
    return this.#isComputerControlShutdownPending;
  }

  /** True from a command's start until a stop, or until no command has come for a while. */
  isActive(): boolean {
    return this.#isActive;
  }

  isEnabled(): boolean {
    return desktopStore.get(isComputerControlEnabledAtom);
  }

  isReady(): boolean {
    return isComputerControlPlatform(process) && this.isEnabled() && !getPermissionFailure();
  }

  async getStatus(): Promise<ComputerControlStatus> {
    const platformSupported =
      isComputerControlPlatform(process) && (await this.#dependencies.runner.isInstalled());
    return {
      platformSupported,
      enabled: this.isEnabled(),
      armed: platformSupported && this.isReady(),
      accessibilityTrusted: getAccessibilityStatus(),
      screenRecordingGranted: getScreenRecordingStatus(),
      platform: getComputerControlPlatform(process),
      active: this.#isActive,
    };
  }

  /** Takes effect in the same task. */
  stop(): void {
    this.#generation += 1;
    this.#dependencies.runner.stop();
    this.#endActivity();
  }

  /** Also refuses new commands for a while. */
  stopByUser(): void {
    this.#stoppedUntil = performance.now() + STOP_HOLD_MS;
    logger.info("Computer control stopped by the person");
    this.stop();
  }

  /** Returns false if an administrator has locked the setting on. The session is stopped either way. */
  turnOff(): boolean {
    setIsComputerControlEnabled(false);
    this.stop();
    const isOff = !this.isEnabled();
    if (isOff) this.#stoppedUntil = 0;
    return isOff;
  }

  /** Stops the running command. Later ones are still run until the teardown. */
  shutDown(): void {
    this.#isComputerControlShutdownPending = true;
    this.stop();
  }

  /** Never rejects: a refused or failed command is an answer. */
  async execute(rawCommand: unknown, senderUrl: string): Promise<ComputerControlExecuteResult> {
    const command = parseComputerControlCommand(rawCommand);
    if (!command)
      return refuse(isRecord(rawCommand) && rawCommand.action === "key" ? REFUSALS.key : REFUSALS.invalid);
    if (!isHttpUrl(senderUrl)) return refuse(REFUSALS.noWorkspace);
    if (this.#pendingCommands >= MAX_PENDING_COMMANDS) return refuse(REFUSALS.queueFull);

    const generation = this.#generation;
    const run = () => this.#runCommand(command, generation);
    this.#pendingCommands += 1;
    try {
      return await this.#enqueue(run);
    } finally {
      this.#pendingCommands -= 1;
    }
  }

  async #runCommand(
    command: ComputerControlCommand,
    generation: number,
  ): Promise<ComputerControlExecuteResult> {
    // Locking the screen stops an active session. While none is active, nothing watches the lock screen, so ask.
    const isLocked = !this.#isActive && (await this.#dependencies.isSessionLocked());
    const refusal = this.#findRefusal(generation) ?? (isLocked && REFUSALS.locked);
    if (refusal) return refuse(refusal);
    if (!this.#beginActivity()) return refuse(REFUSALS.noKillSwitch);
    try {
      const dispatch = () =>
        this.#dependencies.runner.dispatch(command, () => this.#assertCommandAuthorized(generation));
      // The indicator exists only since the activity began.
      const answer = await (isPointerCommand(command)
        ? this.#dependencies.runWithIndicatorClickThrough(dispatch)
        : dispatch());
      if (generation === this.#generation) this.#beginActivity();
      return { ok: true, ...answer };
    } catch (error) {
      logger.warn(`Command failed (${command.action}):`, getErrorMessage(error));
      return refuse(getErrorMessage(error));
    }
  }

  #findRefusal(generation: number): string | undefined {
    if (!isComputerControlPlatform(process)) return REFUSALS.platform;
    if (!this.isEnabled()) return REFUSALS.off;
    const permissionFailure = getPermissionFailure();
    if (permissionFailure) return permissionFailure;
    if (performance.now() < this.#stoppedUntil) return REFUSALS.held;
    return generation === this.#generation ? undefined : REFUSALS.stoppedBefore;
  }

  #assertCommandAuthorized(generation: number): void {
    const permissionFailure = getPermissionFailure();
    if (permissionFailure) throw new Error(permissionFailure);
    if (generation !== this.#generation || !this.isEnabled()) throw new Error(REFUSALS.stoppedDuring);
  }

  #beginActivity(): boolean {
    if (!this.#isActive && !this.#dependencies.activityGuard()) return false;
    clearTimeout(this.#activityTimer);
    this.#activityTimer = setTimeout(() => this.#endWhenIdle(), ACTIVITY_LINGER_MS).unref();
    this.#setActive(true);
    return true;
  }

  /** A slow command can outlast the timer, and must keep its indicator and kill switch until it ends. */
  #endWhenIdle(): void {
    if (this.#pendingCommands > 0) this.#beginActivity();
    else this.#endActivity();
  }

  #endActivity(): void {
    clearTimeout(this.#activityTimer);
    this.#setActive(false);
  }

  #setActive(isActive: boolean): void {
    if (this.#isActive === isActive) return;
    this.#isActive = isActive;
    this.publishStatus();
  }
}
