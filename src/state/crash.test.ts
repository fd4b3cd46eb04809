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
import type { Found, State, Step } from "../testing/testCrash.ts";
import { useNewProfile } from "../testing/testLaunch.ts";

const CRASHES = 25;

/** All that saving needs of Electron, as long as nothing fails: folders and the credential store. */
const smallElectron: Plugin = {
  name: "small Electron",
  setup({ onLoad }) {
    onLoad({ filter: /runtime[\\/]electron\.ts$/ }, () => ({
      contents: `
        import { getPath, setPath } from "./shell/paths.ts";
        import { becomeReady } from "./shell/readiness.ts";
        export { safeStorage } from "./shell/safeStorage.ts";
        export const app = { getPath, setPath, getAppPath: process.cwd };
        export const dialog = {};
        becomeReady();`,
    }));
  },
};

/** As one file it starts several times faster than from its sources, and it starts often. */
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

/** What the process said before it was killed, some moment after it had begun to write. */
async function crash(writer: string, profile: string, delay: number): Promise<[Found, ...Step[]]> {
  const child = spawn(process.execPath, [writer, profile, app.getPath("appData")], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let said = "";
  child.stdout.on("data", (text) => {
    said += text;
  });
  const hasEnded = once(child, "close");
  await Promise.race([once(child.stdout, "data"), hasEnded]);
  await sleep(delay);
  child.kill("SIGKILL");
  assert.deepEqual(await hasEnded, [null, "SIGKILL"], "it was still writing");
  return JSON.parse(`[${said.split("\n").slice(0, -1)}]`);
}

function follow(state: State, { what, number }: Step): State {
  const user = `user-${number}`;
  const others = (list: readonly string[]) => list.filter((one) => one !== user);
  const { accounts, workspaces, version } = state;
  if (what === "in") return { ...state, accounts: [...others(accounts), user] };
  if (what === "saved") return { ...state, workspaces: [...others(workspaces), user], version: number };
  if (what === "out") return { accounts: others(accounts), workspaces: others(workspaces), version };
  return { accounts: [], workspaces: [], version };
}

function stepAfter({ what, number }: Step): Step {
  if (what === "in") return { what: "saved", number };
  if (what === "saved" && number % 7 === 0) return { what: "all out", number };
  if (what === "saved" && number % 2 === 0) return { what: "out", number };
  return { what: "in", number: number + 1 };
}

test("a process killed while it writes leaves the state before or after, and nobody who had signed out", async (t) => {
  const profile = useNewProfile(t);
  const writer = await bundleWriter(profile);
  let possible: State[] = [{ accounts: [], workspaces: [], version: 0 }];
  let lastSignOutOfAll = 0;

  // Each start is the judge of the crash before it.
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

    for (const file of ["state.db", "state.db-wal"].map((name) => join(profile, name)).filter(existsSync)) {
      assert.ok(!readFileSync(file).includes("eyJhbGci"), `a token in clear in ${file}`);
    }
    const before = steps.reduce(follow, found.state);
    const last = steps.at(-1);
    const underWay: Step = last ? stepAfter(last) : { what: "in", number: before.version + 1 };
    possible = [before, follow(before, underWay)];
    lastSignOutOfAll = steps.findLast(({ what }) => what === "all out")?.number ?? lastSignOutOfAll;
  }
});
