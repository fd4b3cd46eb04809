/*
 * Runs the application as on Windows and checks what it makes of a machine-wide servers.json below
 * ProgramData. Each test builds its own temporary machine folder, writes Windows tools into it
 * that report the file's owner and access entries, and only then starts the application with that
 * folder first in PATH. The first test changes what the tools report between two runs of one
 * application. The second goes through the account screens with a user who belongs to no
 * workspace.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { type TestContext, test } from "node:test";
import { startService } from "../service/service.ts";
import { NOOR } from "../service/users.ts";
import { WORKSPACES, workspaceUrl } from "../service/workspaces.ts";
import { AS_INSTALLED, writeWindowsTools } from "../src/testing/nativePrograms/testWindowsTools.ts";
import { openAccountScreens } from "./support/accounts/accountScreens.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { type StartOptions, startApplication } from "./support/application.ts";

/**
 * Evaluated in the page. Without any workspace button it yields an empty string, which the first
 * test expects while the file is ignored.
 */
const NAMES = `[...document.querySelectorAll(".workspace-button")].map(({ title }) => title).join()`;

/**
 * Taken by position, so this relies on the order of WORKSPACES.
 */
const [studio, research] = WORKSPACES.map((workspace) => workspaceUrl(workspace));

/** Creates a ProgramData folder with the administrator's file. It also holds the fake Windows tools. */
function createMachine(t: TestContext): string {
  const machine = mkdtempSync(join(tmpdir(), "zorbel-machine-"));
  t.after(() => rmSync(machine, { recursive: true }));
  mkdirSync(join(machine, "Zorbel"));
  writeFileSync(
    join(machine, "Zorbel", "servers.json"),
    JSON.stringify({ Studio: studio, Research: research }),
  );
  return machine;
}

/**
 * The machine folder precedes the real PATH, so its tools win over installed ones of the same
 * name. The options are spread last, so an environment given there would replace this one as a
 * whole.
 */
const startOn = (machine: string, options?: StartOptions) =>
  startApplication({
    platform: "win32",
    environment: { ProgramData: machine, PATH: machine + delimiter + process.env.PATH },
    ...options,
  });

test("the administrator's servers.json applies, unless it is world-writable", async (t) => {
  const machine = createMachine(t);
  // Both entries grant full access, the first to the administrators (BA) and the second to
  // everyone (WD). The second is what makes the file world-writable.
  writeWindowsTools(machine, { ...AS_INSTALLED, file: { owner: "BA", entries: "(A;;FA;;;BA)(A;;FA;;;WD)" } });
  const service = await startService();
  t.after(() => service.stop());

  await using application = await startOn(machine, { network: service.network });
  await application.waitForOutput(/initialization completed/);
  await application.waitForOutput(/Ignored a managed workspace configuration/);
  // Checked only after the log line above, because an empty list alone could also mean that the
  // file was not read yet.
  assert.equal(await (await application.page("index.html")).evaluate(NAMES), "");

  writeWindowsTools(machine, AS_INSTALLED);
  await application.quit();
  await application.restart();
  // The s flag lets the dot match line breaks too, so a title may span several lines before the
  // comma.
  await (await application.page("index.html")).waitFor(`/^Studio.*,Research/s.test(${NAMES})`);
  // Nobody is signed in, so the first workspace is loaded only as far as its redirect to sign-in.
  await application.waitForOutput(/Showing desktop login for logged-out workspace/);
  assert.ok(service.requests.some(({ url }) => url === studio));
});

test("after signing in with an account that is no member, the user can sign in with another one", async (t) => {
  const machine = createMachine(t);
  writeWindowsTools(machine, AS_INSTALLED);
  const service = await startService();
  t.after(() => service.stop());
  await using application = await startOn(machine, { network: service.network });
  const { page, chooseProvider, clickButton, waitForText } = await openAccountScreens(application);
  await chooseProvider("google");
  await createSystemBrowser(application).signIn(NOOR);
  await waitForText("No workspaces yet");

  await page.click(".workspace-button");
  await waitForText("Sign in to reconnect Studio.");
  await clickButton("Back");
  await waitForText("No workspaces yet");
});
