import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, mock, type TestContext, test } from "node:test";
import { app } from "electron";
import { systemIntegrationControls as system } from "../../runtime/shell/system/systemIntegration.ts";
import { useNewProfile } from "../testing/testLaunch.ts";
import {
  isDesktopAppAuthProtocolRegistered,
  onDeepLinkRegistrationLost,
  registerDeepLinkProtocolClient,
} from "./protocolRegistration.ts";

mock.getter(app, "isPackaged", () => true);
const register = mock.method(app, "setAsDefaultProtocolClient");
const checkDefault = mock.method(app, "isDefaultProtocolClient");
const onLost = mock.fn();
onDeepLinkRegistrationLost(onLost);

let marker: string;

/** Simulates a start. Returns true if it made a blocking protocol client call. */
async function start(): Promise<boolean> {
  for (const called of [register, checkDefault]) called.mock.resetCalls();
  registerDeepLinkProtocolClient();
  await app.whenReady();
  return register.mock.callCount() + checkDefault.mock.callCount() > 0;
}

beforeEach((hook) => {
  const context = hook as TestContext;
  context.mock.timers.enable({ apis: ["setTimeout"] });
  marker = path.join(useNewProfile(context), "protocol-registration.json");
  system.confirmProtocolClients(true);
});

test("trusts the marker only for the same executable path and version", async (context) => {
  assert.deepEqual([await start(), await start()], [true, false]);
  context.mock.method(app, "getVersion", () => "99.0.0");
  assert.deepEqual([await start(), await start()], [true, false]);
  process.env.APPIMAGE = "/opt/Zorbel.AppImage";
  assert.deepEqual([await start(), await start()], [true, false]);
  writeFileSync(marker, '{"key":');
  assert.deepEqual([await start(), await start()], [true, false]);
  assert.equal(isDesktopAppAuthProtocolRegistered(), true);
});

test("writes no marker if the OS does not confirm the registration", async () => {
  system.confirmProtocolClients(false);
  await start();
  assert.equal(isDesktopAppAuthProtocolRegistered(), false);
  assert.equal(existsSync(marker), false);
});

test("restores a lost registration one second after start, or reports it", async (context) => {
  await start();
  app.removeAsDefaultProtocolClient("ai.palvix.desktop");
  await start();
  context.mock.timers.tick(1000);
  assert.equal(app.isDefaultProtocolClient("ai.palvix.desktop"), true);
  assert.equal(onLost.mock.callCount(), 0);

  system.confirmProtocolClients(false);
  await start();
  context.mock.timers.tick(999);
  assert.equal(isDesktopAppAuthProtocolRegistered(), true);
  context.mock.timers.tick(1);
  assert.equal(isDesktopAppAuthProtocolRegistered(), false);
  assert.equal(onLost.mock.callCount(), 1);
});
