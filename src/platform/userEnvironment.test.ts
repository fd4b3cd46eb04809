import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import { getHelperEnvironment, rememberUserEnvironment, withUserEnvironment } from "./userEnvironment.ts";

const { env } = process;

beforeEach(() => {
  const APPDIR = "/tmp/.mount_Zorbel1";
  process.env = { APPDIR, PATH: `${APPDIR}:${APPDIR}/usr/sbin:/home/ada/bin`, SSH_AUTH_SOCK: "/run/agent" };
  rememberUserEnvironment();
  process.env = { PATH: "/usr/bin", NODE_ENV: "production" };
});

afterEach(() => {
  process.env = env;
});

test("programs of the user get the user's environment until the last launch is over, and helpers never do", async () => {
  const first = Promise.withResolvers<void>();
  const second = Promise.withResolvers<void>();
  const launches = [withUserEnvironment(() => first.promise), withUserEnvironment(() => second.promise)];
  for (const launch of [first, second]) {
    assert.deepEqual(process.env, { PATH: "/home/ada/bin", SSH_AUTH_SOCK: "/run/agent" });
    const { PATH, NODE_ENV, SSH_AUTH_SOCK } = getHelperEnvironment();
    assert.deepEqual([PATH, NODE_ENV, SSH_AUTH_SOCK], ["/usr/bin", "production", undefined]);
    launch.reject(new Error("no handler"));
    await assert.rejects(launches.shift()!, /no handler/);
  }
  assert.deepEqual(process.env, { PATH: "/usr/bin", NODE_ENV: "production" });
});

test("a launch that does not settle gives the environment back after 5 s", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  void withUserEnvironment(() => new Promise(() => {}));
  assert.equal(process.env.PATH, "/home/ada/bin");
  t.mock.timers.tick(5000);
  assert.equal(process.env.PATH, "/usr/bin");
});
