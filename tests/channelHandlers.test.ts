/*
 * Compares the channels declared in the IPC contracts with the handlers that a running application
 * really has, on each platform. The root page gets an additional function that invokes any
 * channel, and is used to call them one after another. The channels without a handler must be
 * exactly those listed here, so a forgotten handler fails the test and so does an outdated entry.
 * Synced atoms must also answer with an initial value.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { WORKSPACES } from "../service/workspaces.ts";
import { desktopIpcContracts } from "../src/ipc/contracts.shared.ts";
import { MAIN_OWNED_ATOM_KEYS, PERSISTED_ATOM_KEYS } from "../src/store/atomKeys.shared.ts";
import { installBrokenApplication } from "./support/brokenApplication.ts";
import { startSignedIn } from "./support/signedIn.ts";

/** Sent as messages, not invoked, or handled only while the window that sends them is open. */
const MESSAGES: Record<string, readonly string[]> = {
  "root-window/": ["renderer-ready"],
  "overlay/": ["ready"],
  "workspace:": ["color-scheme-report"],
  "workspace-view/": ["trusted-touch-gesture", "history-button", "can-show-dialog"],
  "workspace/": ["page-leaving"],
  "workspace-media/": ["state-changed"],
  "notifications/": ["os-permission", "direct-event"],
  "clip-spool:": ["release"],
  "clip-recorder/": ["open-ack"],
  "clip-camera-overlay/": ["ready", "failed"],
  "screen-sharing/": ["state-changed"],
  "screen-sharing-overlay/": ["ready", "request-state", "toggle-collapsed", "stop", "clip-command"],
  "native-card/": ["ready", "action", "open-menu", "resize"],
  "call-island/": ["ready", "hover", "command"],
  "transcription-dock/": ["ready", "command", "hover", "move"],
  "external-meeting/": [
    ...["activate-capture-page", "capture-status", "capture-error", "audio-level", "auth-expired"],
  ],
  "pip/": ["set-visibility", "press"],
};

/**
 * Channels that have no handler on one platform only, in addition to the messages above.
 */
const MISSING_ON = {
  darwin: ["notifications/get-os-permission"],
  win32: [],
  linux: [
    "notifications/get-os-permission",
    "call-island/set-call",
    ...["start", "declare-meeting", "stop", "get-state"].map((name) => `external-meeting/${name}`),
  ],
};

/** Lets the root page invoke every channel. */
const uncheckedBridge = `${readFileSync(new URL("../dist/app/rootWindow.bridge.js", import.meta.url), "utf8")};
const { contextBridge, ipcRenderer } = require("electron");
contextBridge.exposeInMainWorld("invokeUnchecked", (...call) => ipcRenderer.invoke(...call));`;

/**
 * More arguments than a channel takes, so that its handler refuses the call and the test sets
 * nothing in motion.
 */
const TOO_MANY_ARGUMENTS = Array(16).fill(null);

for (const platform of ["darwin", "win32", "linux"] as const) {
  test(`${platform}: every channel that a page invokes has a handler, and every synced atom a value`, async (t) => {
    // Installs the application with its root bridge replaced by the same script plus the unchecked
    // function.
    const appPath = installBrokenApplication(t, { "rootWindow.bridge.js": uncheckedBridge });
    const application = await startSignedIn({ platform, appPath });
    const workspace = await application.page(WORKSPACES[0]!.name);
    await workspace.waitFor("document.readyState === 'complete'");
    // By the time of this answer, everything that the page asked for while loading has been answered too.
    await workspace.evaluate("Zorbel.isWorkspaceForeground()");
    assert.doesNotMatch(application.output, /No handler registered/);

    const root = await application.page("index.html");
    const invoke = (channel: string, ...args: unknown[]) =>
      root.evaluate(`invokeUnchecked(...${JSON.stringify([channel, ...args])})`);
    const unhandled: string[] = [];
    for (const channel of Object.keys(desktopIpcContracts())) {
      // A handler refuses the call, or accepts it without having done anything.
      await invoke(channel, ...TOO_MANY_ARGUMENTS).catch(({ message }) => {
        // Other errors come from a handler that refused the call, which proves that it exists, so
        // they are ignored.
        if (message.includes("No handler registered")) unhandled.push(channel);
      });
    }
    // Joins each area with its names, as in "overlay/" and "ready" to "overlay/ready". Both lists
    // are sorted because only their content matters.
    const messages = Object.entries(MESSAGES).flatMap(([area, names]) => names.map((name) => area + name));
    assert.deepEqual(unhandled.sort(), [...messages, ...MISSING_ON[platform]].sort());

    // An atom gets its channels when the main process imports its module, which nothing else enforces.
    for (const key of [...MAIN_OWNED_ATOM_KEYS, ...PERSISTED_ATOM_KEYS]) {
      // A key without a handler rejects and one without a value gives undefined; both fail, and
      // the key serves as the message for the second.
      assert.notEqual(await invoke(`atom-state/${key}/initial`), undefined, key);
    }
  });
}
