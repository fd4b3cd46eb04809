/*
 * Starts a writer process on one profile again and again, kills it with SIGKILL after a random
 * delay, and checks that the next launch finds a state the crash could have left. `applyStep`
 * replays the steps the writer printed, and `stepAfter` names the single step that may have been
 * under way, so each crash allows two states. The next round compares what it finds with those two
 * and continues from the state found. `stepAfter` must follow the same order of steps as the
 * writer.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { isDeepStrictEqual } from "node:util";
import { app } from "electron";
import { build, type Plugin } from "esbuild";
import type { StartupReport, State, Step } from "../testing/testCrash.ts";
import { useNewProfile } from "../testing/testLaunch.ts";

const CRASHES = 25;

/** A minimal Electron stub with only what successful saves need: app paths and `safeStorage`. */
const smallElectron: Plugin = {
  name: "small Electron",
  setup({ onLoad }) {
    // esbuild resolves the relative imports in this text from the folder of the replaced file.
    onLoad({ filter: /runtime[\\/]electron\.ts$/ }, () => ({
      contents: `
        import { getPath, setPath } from "./shell/application/paths.ts";
        import { becomeReady } from "./shell/application/readiness.ts";
        export { safeStorage } from "./shell/system/safeStorage.ts";
        export const app = { getPath, setPath, getAppPath: process.cwd };
        export const dialog = {};
        becomeReady();`,
    }));
  },
};

/** Bundles the writer script. The test spawns it many times, and a bundle starts several times faster. */
async function bundleWriter(folder: string): Promise<string> {
  const outfile = join(folder, "writer.mjs");
  await build({
    entryPoints: [join(import.meta.dirname, "../testing/testCrash.ts")],
    outfile,
    bundle: true,
    platform: "node",
    format: "esm",
    alias: { electron: fileURLToPath(import.meta.resolve("electron")) },
    plugins: [smallElectron],
  });
  return outfile;
}

/** Spawns the writer, kills it `delay` ms after its first output, and returns the messages it printed. */
async function crash(writer: string, profile: string, delay: number): Promise<[StartupReport, ...Step[]]> {
  const child = spawn(process.execPath, [writer, profile, app.getPath("appData")], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let output = "";
  child.stdout.on("data", (text) => {
    output += text;
  });
  // Listening starts before the wait, so an early exit is not missed. The race then ends even if
  // the writer dies without printing, and the assertion below reports it.
  const closed = once(child, "close");
  await Promise.race([once(child.stdout, "data"), closed]);
  await sleep(delay);
  child.kill("SIGKILL");
  assert.deepEqual(await closed, [null, "SIGKILL"], "the writer exited before it was killed");
  // The kill can cut the last line short, so whatever follows the final newline is dropped.
  // `{"a":1}\n{"b":2}\n{"c` becomes `[{"a":1},{"b":2}]`.
  return JSON.parse(`[${output.split("\n").slice(0, -1)}]`);
}

function applyStep(state: State, { what, number }: Step): State {
  const user = `user-${number}`;
  const others = (list: readonly string[]) => list.filter((one) => one !== user);
  const { accounts, workspaces, version } = state;
  if (what === "in") return { ...state, accounts: [...others(accounts), user] };
  if (what === "saved") return { ...state, workspaces: [...others(workspaces), user], version: number };
  if (what === "out") return { accounts: others(accounts), workspaces: others(workspaces), version };
  return { accounts: [], workspaces: [], version };
}

/**
 * The sequence runs 1 in, 1 saved, 2 in, 2 saved, 2 out, 3 in, and so on. Multiples of 7 are
 * tested first, so 14 gives "all out" although it is even.
 */
function stepAfter({ what, number }: Step): Step {
  if (what === "in") return { what: "saved", number };
  if (what === "saved" && number % 7 === 0) return { what: "all out", number };
  if (what === "saved" && number % 2 === 0) return { what: "out", number };
  return { what: "in", number: number + 1 };
}

test("killing the process during a write leaves the old or the new state and never undoes a sign-out", async (t) => {
  const profile = useNewProfile(t);
  const writer = await bundleWriter(profile);
  let possible: State[] = [{ accounts: [], workspaces: [], version: 0 }];
  let lastSignOutOfAll = 0;

  // Each launch verifies the state that the previous crash left behind.
  for (let crashes = 0; crashes <= CRASHES; crashes += 1) {
    const [found, ...steps] = await crash(writer, profile, Math.random() * 60);
    const where = `after ${crashes} crashes: ${JSON.stringify({ found, possible })}`;
    assert.ok(
      possible.some((one) => isDeepStrictEqual(found.state, one)),
      where,
    );
    assert.ok(
      found.checkpoints.every((number) => number > lastSignOutOfAll),
      where,
    );
    assert.deepEqual([found.log, found.didRepairCorruptState], [[], false], where);

    // Recent writes may still be only in the write-ahead log, so it is searched as well as the
    // database.
    for (const file of ["state.db", "state.db-wal"].map((name) => join(profile, name)).filter(existsSync)) {
      assert.ok(!readFileSync(file).includes("eyJhbGci"), `plaintext token in ${file}`);
    }
    const before = steps.reduce(applyStep, found.state);
    const last = steps.at(-1);
    const interruptedStep: Step = last ? stepAfter(last) : { what: "in", number: before.version + 1 };
    // A printed step must have survived, while the interrupted one may or may not have. After
    // "saved" 4, the next launch may find `user-4` still present or already signed out.
    possible = [before, applyStep(before, interruptedStep)];
    // An interrupted "all out" is not counted, because it may never have been committed.
    lastSignOutOfAll = steps.findLast(({ what }) => what === "all out")?.number ?? lastSignOutOfAll;
  }
});
