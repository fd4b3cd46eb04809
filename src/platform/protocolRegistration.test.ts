import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, mock, type TestContext, test } from "node:test";
import { app } from "electron";
import { systemIntegrationControls as system } from "../../runtime/shell/systemIntegration.ts";
import { useNewProfile } from "../testing/testLaunch.ts";
import {
  isDesktopAppAuthProtocolRegistered,
  onDeepLinkRegistrationLost,
  registerDeepLinkProtocolClient,
} from "./protocolRegistration.ts";

mock.getter(app, "isPackaged", () => true);
const register = mock.method(app, "setAsDefaultProtocolClient");
const ask = mock.method(app, "isDefaultProtocolClient");
const onLost = mock.fn();
onDeepLinkRegistrationLost(onLost);

let marker: string;

/** Tells whether this start had to wait for the system. */
async function start(): Promise<boolean> {
  for (const called of [register, ask]) called.mock.resetCalls();
  registerDeepLinkProtocolClient();
  await app.whenReady();
  return register.mock.callCount() + ask.mock.callCount() > 0;
}

beforeEach((hook) => {
  const context = hook as TestContext;
  context.mock.timers.enable({ apis: ["setTimeout"] });
  marker = path.join(useNewProfile(context), "protocol-registration.json");
  system.confirmProtocolClients(true);
});

test("a registration is trusted for the same place and version only", async (context) => {
  assert.deepEqual([await start(), await start()], [true, false]);
  context.mock.method(app, "getVersion", () => "99.0.0");
  assert.deepEqual([await start(), await start()], [true, false]);
  process.env.APPIMAGE = "/opt/Zorbel.AppImage";
  assert.deepEqual([await start(), await start()], [true, false]);
  writeFileSync(marker, '{"key":');
  assert.deepEqual([await start(), await start()], [true, false]);
  assert.equal(isDesktopAppAuthProtocolRegistered(), true);
});

test("one that the system does not confirm is not remembered", async () => {
  system.confirmProtocolClients(false);
  await start();
  assert.equal(isDesktopAppAuthProtocolRegistered(), false);
  assert.equal(existsSync(marker), false);
});

test("a second after the start, a lost one is restored, or else reported", async (context) => {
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
