import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, mock, type TestContext, test } from "node:test";
import { app, protocol, session } from "electron";
import { SETTINGS_SET_REPORT_OPT_IN_CHANGED } from "../store/actions.shared.ts";
import { freshModules } from "../testing/freshModules.ts";
import { useNewProfile } from "../testing/testLaunch.ts";

let isPlatformReady = false;
mock.method(app, "isReady", () => isPlatformReady);
mock.method(protocol, "registerSchemesAsPrivileged", () => {});
const removeTransport = mock.method(session.defaultSession.protocol, "unhandle", () => {});

beforeEach((t) => useNewProfile(t as TestContext));

/** The application as it starts with a consent that was given, or refused, in an earlier run. */
async function startRun(consent: boolean) {
  writeFileSync(
    join(app.getPath("userData"), "overridden-settings.json"),
    JSON.stringify({ isReportEnabled: consent }),
  );
  const loadModule = freshModules(import.meta.url);
  isPlatformReady = false;
  const reporting = await loadModule<typeof import("./errorReporting.ts")>("./errorReporting.ts");
  const { createLogger } = await loadModule<typeof import("../logging/logger.shared.ts")>(
    "../logging/logger.shared.ts",
  );
  const store = await loadModule<typeof import("../store/store.shared.ts")>("../store/store.shared.ts");
  const settings = await loadModule<typeof import("../state/settings/settings.shared.ts")>(
    "../state/settings/settings.shared.ts",
  );

  const client = {
    IPCMode: { Protocol: 2 },
    init: mock.fn(),
    setTag: mock.fn(),
    addBreadcrumb: mock.fn(),
    captureException: mock.fn(),
    captureMessage: mock.fn(),
    flush: mock.fn(async () => true),
    close: mock.fn(async () => true),
  };
  const load = mock.fn(async () => client as never);
  await reporting.loadErrorReportingClient(load);
  reporting.applyLaunchReportPreference();
  isPlatformReady = true;
  store.desktopStore.set(settings.isReportEnabledAtom, consent);
  reporting.setupMainErrorHandling();
  return {
    client,
    load,
    reporting,
    logger: createLogger("palvix/example"),
    decide: (payload: boolean) =>
      store.internalDispatch({ type: SETTINGS_SET_REPORT_OPT_IN_CHANGED, payload }),
  };
}

const argumentsOf = (operation: { mock: { calls: { arguments: unknown[] }[] } }) =>
  operation.mock.calls.map((call) => call.arguments);

test("without consent nothing is loaded; consent given later waits for the next start", async () => {
  const { client, load, reporting, logger, decide } = await startRun(false);
  logger.error("Nobody hears of this");
  assert.equal(load.mock.callCount(), 0);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), false);
  decide(true);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), true);
  decide(false);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), false);
  assert.equal(client.init.mock.callCount(), 0);
});

test("with consent each logged error is reported, until the consent is withdrawn", async () => {
  const { client, reporting, logger, decide } = await startRun(true);
  assert.equal(client.init.mock.callCount(), 1);
  const error = new Error("Broken");

  logger.error("Could not save:", error, { email: "ada@example.com" });
  logger.error({ email: "ada@example.com", attempts: 2 });
  logger.warn("Nothing to report", error);
  assert.deepEqual(
    argumentsOf(client.addBreadcrumb),
    ["[palvix/example] Could not save:", "[palvix/example] error"].map((message) => [
      { category: "logger", level: "error", message },
    ]),
  );
  assert.deepEqual(argumentsOf(client.captureException), [[error, { tags: { scope: "palvix/example" } }]]);
  assert.deepEqual(argumentsOf(client.captureMessage), [
    [
      "[palvix/example] error",
      { level: "error", extra: { details: [{ email: "[redacted]", attempts: 2 }] } },
    ],
  ]);

  decide(false);
  logger.error("After the withdrawal", error);
  reporting.captureError(error);
  assert.equal(client.captureException.mock.callCount(), 1);
  assert.deepEqual(argumentsOf(client.close), [[2000]]);
  assert.equal(removeTransport.mock.callCount(), 1);
  decide(true);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), true);
  assert.equal(client.init.mock.callCount(), 1);
});

test("a client that fails in any way never disturbs whoever logs", async () => {
  const { client, reporting, logger } = await startRun(true);
  const warning = mock.method(process, "emitWarning", () => {});
  const fail = () => {
    throw new Error("No more reports for ada@example.com");
  };
  client.addBreadcrumb.mock.mockImplementation(fail);
  client.captureException.mock.mockImplementation(fail);
  client.flush.mock.mockImplementation(async () => fail());
  logger.error("Could not save");
  reporting.captureError(new Error("Broken"), "generic");
  await reporting.flushErrorReports();
  assert.equal(warning.mock.callCount(), 1);
  assert.match(String(warning.mock.calls[0]?.arguments[0]), /\[redacted-email\]$/);
  warning.mock.restore();
});
