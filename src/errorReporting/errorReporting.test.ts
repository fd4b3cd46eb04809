import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, mock, type TestContext, test } from "node:test";
import { app, protocol, session } from "electron";
import { SETTINGS_SET_REPORT_OPT_IN_CHANGED } from "../store/actions.shared.ts";
import { freshModules } from "../testing/freshModules.ts";
import { useNewProfile } from "../testing/testLaunch.ts";

let isAppReady = false;
mock.method(app, "isReady", () => isAppReady);
mock.method(protocol, "registerSchemesAsPrivileged", () => {});
const removeTransport = mock.method(session.defaultSession.protocol, "unhandle", () => {});

beforeEach((t) => useNewProfile(t as TestContext));

/** Simulates an app start with error-reporting consent already granted or refused. */
async function startRun(consent: boolean) {
  writeFileSync(
    join(app.getPath("userData"), "overridden-settings.json"),
    JSON.stringify({ isReportEnabled: consent }),
  );
  const loadModule = freshModules(import.meta.url);
  isAppReady = false;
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
  isAppReady = true;
  store.desktopStore.set(settings.isReportEnabledAtom, consent);
  reporting.setupMainErrorHandling();
  return {
    client,
    load,
    reporting,
    logger: createLogger("palvix/example"),
    setConsent: (payload: boolean) =>
      store.internalDispatch({ type: SETTINGS_SET_REPORT_OPT_IN_CHANGED, payload }),
  };
}

const argumentsOf = (operation: { mock: { calls: { arguments: unknown[] }[] } }) =>
  operation.mock.calls.map((call) => call.arguments);

test("does not load the client without consent, and requires a restart if consent is given later", async () => {
  const { client, load, reporting, logger, setConsent } = await startRun(false);
  logger.error("Nobody hears of this");
  assert.equal(load.mock.callCount(), 0);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), false);
  setConsent(true);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), true);
  setConsent(false);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), false);
  assert.equal(client.init.mock.callCount(), 0);
});

test("reports every logged error until consent is withdrawn", async () => {
  const { client, reporting, logger, setConsent } = await startRun(true);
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

  setConsent(false);
  logger.error("After the withdrawal", error);
  reporting.captureError(error);
  assert.equal(client.captureException.mock.callCount(), 1);
  assert.deepEqual(argumentsOf(client.close), [[2000]]);
  assert.equal(removeTransport.mock.callCount(), 1);
  setConsent(true);
  assert.equal(reporting.isMainErrorReportingRestartRequired(), true);
  assert.equal(client.init.mock.callCount(), 1);
});

test("never throws to the caller when the reporting client fails", async () => {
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
