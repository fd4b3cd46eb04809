/*
 * Checks that the engine's classes cover what Electron's type declarations promise. The complete
 * comparison happens in the type checker, through `Forgotten`; the running test only samples a few
 * unsupported members and the messages that they throw.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type * as Electron from "electron";
import type { IpcMain } from "./ipc/ipcMain.ts";
import type { NavigationHistory } from "./navigation/navigationHistory.ts";
import { net } from "./network/net.ts";
import { protocol } from "./network/protocol.ts";
import type { WebRequest } from "./network/webRequest.ts";
import type { Debugger } from "./pages/debugger.ts";
import type { WebContents } from "./pages/webContents.ts";
import type { WebFrameMain } from "./pages/webFrameMain.ts";
import type { Cookies } from "./session/cookies.ts";
import { type Session, session } from "./session/session.ts";

/** Members that Electron declares but that are neither implemented nor stubbed. Must be `never`. */
type Forgotten =
  | Exclude<keyof Electron.Cookies, keyof Cookies>
  | Exclude<keyof Electron.Debugger, keyof Debugger>
  | Exclude<keyof Electron.IpcMain, keyof IpcMain>
  | Exclude<keyof Electron.NavigationHistory, keyof NavigationHistory>
  | Exclude<keyof Electron.Net, keyof typeof net>
  | Exclude<keyof Electron.Protocol, keyof typeof protocol>
  | Exclude<keyof Electron.Session, keyof Session>
  | Exclude<keyof Electron.WebContents, keyof WebContents>
  | Exclude<keyof Electron.WebFrameMain, keyof WebFrameMain>
  | Exclude<keyof Electron.WebRequest, keyof WebRequest>;

/**
 * When nothing is forgotten, the record has no keys and `{}` fits. One uncovered name becomes a
 * required property, and this line no longer compiles. Members that only the engine has do not
 * matter, since `Exclude` looks in one direction.
 */
const forgotten: Record<Forgotten, never> = {};

test("every member that Electron declares is implemented or throws an error with its name", () => {
  // At run time this compares two empty objects; the type of `forgotten` carries the actual check.
  assert.deepEqual(forgotten, {});
  const own = session.fromPartition("surface");
  assert.throws(() => own.resolveProxy(), /^Error: session\.resolveProxy is not part of the stand-in$/);
  // An unsupported property throws as soon as it is read, whereas the methods here are called.
  assert.throws(() => own.serviceWorkers, /session\.serviceWorkers is not part/);
  assert.throws(() => own.webRequest.onCompleted(), /webRequest\.onCompleted is not part/);
  assert.throws(() => net.resolveHost(), /net\.resolveHost is not part/);
  assert.throws(() => protocol.registerFileProtocol(), /protocol\.registerFileProtocol is not part/);
});
