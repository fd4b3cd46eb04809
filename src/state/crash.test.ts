import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { isDeepStrictEqual } from "node:util";
import { app } from "electron";
import { start, useNewProfile } from "./testLaunch.ts";

const CRASHES = 25;

const files = ["../../runtime/register.ts", "./testCrash.ts"].map((file) =>
  fileURLToPath(new URL(file, import.meta.url)),
);

/** What the process said before it was killed, some moment after it had begun to write. */
async function crash(profile: string, delay: number): Promise<string[]> {
  const child = spawn(process.execPath, ["--import", ...files, profile, app.getPath("appData")], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let said = "";
  const hasEnded = new Promise((resolve) => child.once("close", resolve));
  await new Promise((resolve) => {
    child.once("close", resolve);
    child.stdout.on("data", (text) => {
      said += text;
      resolve(undefined);
    });
  });
  await sleep(delay);
  assert.equal(child.exitCode, null, "it was still writing");
  child.kill("SIGKILL");
  await hasEnded;
  return said.split("\n").slice(0, -1);
}

interface State {
  readonly accounts: readonly string[];
  readonly workspaces: readonly string[];
  readonly version: number;
}

interface Step {
  readonly what: string;
  readonly number: number;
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
  let state: State = { accounts: [], workspaces: [], version: 0 };
  let lastSignOutOfAll = 0;

  for (let run = 1; run <= CRASHES; run += 1) {
    const delay = Math.random() * 60;
    const where = `run ${run}, killed after ${delay} ms`;
    let last: Step = { what: "", number: state.version };
    for (const line of await crash(profile, delay)) {
      const [, what = "", number] = /^(.+) (\d+)$/.exec(line) ?? assert.fail(line);
      last = { what, number: Number(number) };
      state = follow(state, last);
      if (what === "all out") lastSignOutOfAll = last.number;
    }

    for (const file of ["state.db", "state.db-wal"].map((name) => join(profile, name)).filter(existsSync)) {
      assert.ok(!readFileSync(file).includes("eyJhbGci"), `a token in clear, ${where}`);
    }
    const zorbel = await start();
    const { palvix, servers } = zorbel.getState();
    const found: State = {
      accounts: palvix.accounts.map(({ userHash }) => userHash),
      workspaces: servers.map(({ subdomain }) => subdomain!),
      version: Number(zorbel.desktopStore.get(zorbel.skippedUpdateVersionAtom)),
    };
    const possible = [state, follow(state, stepAfter(last))];
    assert.ok(
      possible.some((one) => isDeepStrictEqual(found, one)),
      `${where}: ${JSON.stringify({ found, possible })}`,
    );
    const checkpoint = zorbel.readPersistedPalvixOAuthRequest();
    assert.ok(!checkpoint || Number(checkpoint.state.slice("user-".length)) > lastSignOutOfAll, where);
    assert.deepEqual([zorbel.log, zorbel.didRepairCorruptState], [[], false], where);
    state = found;
    zorbel.flushPendingStatePersistence();
    zorbel.end();
  }
});
