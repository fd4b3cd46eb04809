/**
 * Quitting, relaunching and installing an update each end the process. At most one of them owns its end at any
 * moment, and the preparation that all of them need runs once, however many ask for it.
 */
export type TerminalAction = "quit" | "relaunch" | "update-install";

let owner: TerminalAction | undefined;
let isUpdateInstallPending = false;
let confirmedQuitUpdateInstaller: (() => boolean) | undefined;

/** False when another action owns the end of the process. The owner may claim it again. */
export function claimTerminalAction(claimant: TerminalAction): boolean {
  owner ??= claimant;
  return owner === claimant;
}

/** Never called for "quit": a process that is quitting ends, or relaunches, or installs an update. */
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
  const hasBegun = isConfirmedQuit
    ? replaceTerminalAction("quit", "update-install")
    : claimTerminalAction("update-install");
  if (hasBegun) isUpdateInstallPending = true;
  return hasBegun;
}

/** The installer failed or did not begin in time: the process ends another way. */
export function replaceFailedUpdateInstallShutdown(nextOwner: TerminalAction): boolean {
  if (!replaceTerminalAction("update-install", nextOwner)) return false;
  isUpdateInstallPending = false;
  return true;
}

/** The session of the operating system ends, which does not wait for an installer. */
export function preemptUpdateInstallShutdownForSystemShutdown(): boolean {
  if (owner !== "update-install") return false;
  owner = undefined;
  isUpdateInstallPending = false;
  return true;
}

export function isUpdateInstallShutdownPending(): boolean {
  return isUpdateInstallPending;
}

/** The installer tells whether it took over the shutdown. */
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

/** All callers share one run. A run that failed is forgotten, so that the next caller tries again. */
export async function prepareAppForQuit(): Promise<void> {
  if (!quitPreparation) throw new Error("Application quit preparation is not registered yet");
  sharedPreparation ??= runQuitPreparation(quitPreparation).catch((error) => {
    sharedPreparation = undefined;
    throw error;
  });
  await sharedPreparation;
}

async function runQuitPreparation(prepare: QuitPreparation): Promise<void> {
  // Never within the caller's own call: it may still have to set down that it asked.
  await Promise.resolve();
  await prepare();
  isPrepared = true;
}
