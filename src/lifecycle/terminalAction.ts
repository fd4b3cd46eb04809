/**
 * An action that ends the process. At most one owns the shutdown at a time, and they all share a single run
 * of the quit preparation.
 */
export type TerminalAction = "quit" | "relaunch" | "update-install";

let owner: TerminalAction | undefined;
let confirmedQuitUpdateInstaller: (() => boolean) | undefined;

/** Returns false if another action owns the shutdown. The current owner may claim it again. */
export function claimTerminalAction(claimant: TerminalAction): boolean {
  owner ??= claimant;
  return owner === claimant;
}

/** Never called for "quit": a quit either completes or is replaced by a relaunch or an update install. */
export function releaseTerminalAction(formerOwner: TerminalAction): void {
  if (owner === formerOwner) owner = undefined;
}

export function replaceTerminalAction(expectedOwner: TerminalAction, nextOwner: TerminalAction): boolean {
  if (owner !== expectedOwner) return false;
  owner = nextOwner;
  return true;
}

export function isTerminalActionOwnedBy(candidate: TerminalAction): boolean {
  return owner === candidate;
}

export function isTerminalActionActive(): boolean {
  return owner !== undefined;
}

export function beginUpdateInstallShutdown(isConfirmedQuit = false): boolean {
  return isConfirmedQuit
    ? replaceTerminalAction("quit", "update-install")
    : claimTerminalAction("update-install");
}

/** `installer` returns true if it took over the shutdown. */
export function setConfirmedQuitUpdateInstaller(installer: (() => boolean) | undefined): void {
  confirmedQuitUpdateInstaller = installer;
}

export function tryInstallUpdateOnConfirmedQuit(): boolean {
  return owner === "quit" && (confirmedQuitUpdateInstaller?.() ?? false);
}

type QuitPreparation = () => Promise<unknown>;

let quitPreparation: QuitPreparation | undefined;
let sharedPreparation: Promise<void> | undefined;
let isPrepared = false;

export function registerQuitPreparation(preparation: QuitPreparation): void {
  if (quitPreparation && quitPreparation !== preparation) {
    throw new Error("Application quit preparation is already registered");
  }
  quitPreparation = preparation;
}

export function isQuitPreparationRegistered(): boolean {
  return quitPreparation !== undefined;
}

export function isQuitPreparationComplete(): boolean {
  return isPrepared;
}

/** All callers share one run. After a failure, the next call tries again. */
export async function prepareAppForQuit(): Promise<void> {
  if (!quitPreparation) throw new Error("Application quit preparation is not registered yet");
  sharedPreparation ??= runQuitPreparation(quitPreparation).catch((error) => {
    sharedPreparation = undefined;
    throw error;
  });
  await sharedPreparation;
}

async function runQuitPreparation(prepare: QuitPreparation): Promise<void> {
  // Never start synchronously: the caller may still need to record that it requested the preparation.
  await Promise.resolve();
  await prepare();
  isPrepared = true;
}
