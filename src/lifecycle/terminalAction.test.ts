/*
 * Checks the module-level state behind shutting down: which action owns it, how an update install
 * takes it over from a quit, and how callers share a quit preparation. The ownership tests run
 * claims, releases and replacements in sequence, so each assertion depends on the owner left by
 * the lines above it. The last test makes the first preparation fail in order to see the retry.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { freshModules } from "../testing/freshModules.ts";

type Registry = typeof import("./terminalAction.ts");
let registry: Registry;

// The registry is module-level state, so each test loads a fresh copy.
beforeEach(async () => {
  registry = await freshModules(import.meta.url, { only: /terminalAction/ })("./terminalAction.ts");
});

test("only one action owns the shutdown, and only the owner can be released or replaced", () => {
  assert.equal(registry.replaceTerminalAction("quit", "relaunch"), false);
  assert.equal(registry.isTerminalActionActive(), false);
  assert.equal(registry.claimTerminalAction("quit"), true);
  // Claiming again succeeds because the first claim already stored "quit", and the check only
  // compares the owner with the claimant.
  assert.equal(registry.claimTerminalAction("quit"), true);
  assert.equal(registry.claimTerminalAction("relaunch"), false);
  // A release that names a non-owner changes nothing, so the quit keeps the shutdown.
  registry.releaseTerminalAction("relaunch");
  assert.equal(registry.isTerminalActionOwnedBy("quit"), true);
  assert.equal(registry.replaceTerminalAction("quit", "relaunch"), true);
  assert.equal(registry.isTerminalActionOwnedBy("relaunch"), true);
});

test("an update install claims the shutdown, or takes it over from a confirmed quit", () => {
  let asked = 0;
  registry.setConfirmedQuitUpdateInstaller(() => {
    asked += 1;
    return registry.beginUpdateInstallShutdown(true);
  });
  assert.equal(registry.tryInstallUpdateOnConfirmedQuit(), false);
  assert.equal(registry.beginUpdateInstallShutdown(true), false);
  registry.claimTerminalAction("quit");
  // Without the confirmed-quit flag this is a plain claim, which fails while "quit" is the owner.
  assert.equal(registry.beginUpdateInstallShutdown(), false);
  assert.equal(asked, 0);

  assert.equal(registry.tryInstallUpdateOnConfirmedQuit(), true);
  assert.equal(registry.isTerminalActionOwnedBy("update-install"), true);
  registry.releaseTerminalAction("update-install");
  assert.equal(registry.beginUpdateInstallShutdown(), true);
});

test("callers share one quit preparation, which reruns only after a failure", async () => {
  await assert.rejects(registry.prepareAppForQuit(), /not registered yet/);
  const runs: string[] = [];
  registry.registerQuitPreparation(async () => {
    runs.push("run");
    if (runs.length === 1) throw new Error("disk full");
  });
  // Only a different function is refused; registering the same one again is accepted.
  assert.throws(() => registry.registerQuitPreparation(async () => {}), /already registered/);

  const first = [registry.prepareAppForQuit(), registry.prepareAppForQuit()];
  assert.deepEqual(runs, [], "the preparation must not start synchronously");
  const outcomes = await Promise.allSettled(first);
  assert.deepEqual(
    outcomes.map((outcome) => outcome.status),
    ["rejected", "rejected"],
  );
  assert.equal(registry.isQuitPreparationComplete(), false);

  // The failure cleared the shared promise, so these two calls start run 2 together. The call
  // after them awaits the same settled promise, which keeps the count at 2.
  await Promise.all([registry.prepareAppForQuit(), registry.prepareAppForQuit()]);
  await registry.prepareAppForQuit();
  assert.equal(runs.length, 2);
  assert.equal(registry.isQuitPreparationComplete(), true);
});
