import assert from "node:assert/strict";
import childProcess from "node:child_process";
import { syncBuiltinESMExports } from "node:module";
import { mock, test } from "node:test";
import { getWindowsSystemToolPath } from "../windowsSystem.ts";

const policy = (value: string) => `    NoToastApplicationNotification    REG_DWORD    ${value}\r\n`;

const tools: string[] = [];
let registry: string | Error;

Object.assign(childProcess, {
  execFile(tool: string, _args: string[], _options: object, done: (error?: Error, output?: string) => void) {
    tools.push(tool);
    if (registry instanceof Error) done(registry, "");
    else done(undefined, registry);
  },
});
syncBuiltinESMExports();
mock.method(console, "warn", () => {});
Object.defineProperty(process, "platform", { value: "win32" });
process.env.SystemRoot = "D:\\Windows";

const cases: [name: string, registry: string | Error, isBlocked: boolean][] = [
  ["on", policy("0x1"), true],
  ["off", policy("0x0"), false],
  ["set to another value", policy("0x10"), false],
  ["not set", new Error("The system was unable to find the specified registry key or value."), false],
];

for (const [name, answer, isBlocked] of cases) {
  test(`without the helper, relies on one read of a toast policy that is ${name}`, async () => {
    registry = answer;
    tools.length = 0;
    // The module caches the policy, so each case imports a fresh copy.
    const state: typeof import("./windowsNotificationState.ts") = await import(
      `./windowsNotificationState.ts?${name}`
    );
    await state.refreshOsToastPermission();
    assert.equal(state.areOsToastsBlocked(), isBlocked);
    assert.equal(await state.isOsQuietForCalls(), false);
    assert.deepEqual(tools, ["D:\\Windows\\System32\\reg.exe"]);
  });
}

test("getWindowsSystemToolPath resolves under System32 and accepts only plain .exe names", () => {
  assert.equal(
    getWindowsSystemToolPath("PowerShell.exe"),
    "D:\\Windows\\System32\\WindowsPowerShell\\v1.0\\PowerShell.exe",
  );
  for (const name of ["..\\x.exe", "cmd"]) {
    assert.throws(() => getWindowsSystemToolPath(name), {
      message: "Invalid Windows system executable name",
    });
  }
});
