/*
 * Runs two tables of sample calls through `parseDesktopIpcArgs`, one that must pass and one that
 * must fail. A row is a channel followed by its arguments, and the loops split it with a rest
 * pattern. Many refused rows are an accepted fixture with one value changed, so the fixtures must
 * stay valid, or a row could fail for a reason other than the one it targets. Trimming has its own
 * test, because the accepted table demands output equal to input.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type DesktopIpcChannel, parseDesktopIpcArgs } from "./contracts.shared.ts";

/**
 * Gives exact lengths for testing both sides of a limit: a seed's `userHash` passes with
 * `text(31)` and fails with `text(32)`.
 */
const text = (length: number) => "a".repeat(length);
const url = "https://design.palvix.example/";
const mount = { serverId: "s", serverUrl: url, tabId: "t", url, partition: "persist:p" };
const seed = { partition: "persist:p", workspaceChatUrl: url, subdomain: "design", userHash: text(31) };
/**
 * The null email passes "palvix/pending-login-update" but fails "palvix/pending-login-commit",
 * whose schema does not make `email` nullable.
 */
const login = { accessToken: "a", email: null, expiresAt: 1, userHash: "u", pendingLoginId: "l" };
/**
 * `caller_name` is two spaces, which parsing changes, so this call cannot be a row in `ACCEPTED`.
 */
const ring = { meeting_hash: "m", kind: "call", caller_name: "  ", expires_at: 1 };
/**
 * The codec list covers the parameter part of the MIME type pattern, and a duration of 0 is the
 * lowest allowed.
 */
const clip = { mimeType: "video/webm;codecs=vp9,opus", durationMs: 0, source: "screen" };
const point = { x: 1, y: 2 };
/**
 * Upper case on purpose: the call id pattern ignores case. `uuid.slice(1)` leaves seven digits in
 * the first group, where eight are needed.
 */
const uuid = "0B8F4A52-33C1-4B0E-9C53-0D7C1F6A2E11";

const ACCEPTED: [DesktopIpcChannel, ...unknown[]][] = [
  ["wcv/mount", mount],
  ["server-view/open-url-in-new-tab", "mailto:ana@palvix.example"],
  ["server-view/open-url-in-new-tab", url, { background: true }],
  ["palvix/pending-login-update", login],
  ["palvix/commit-auth-action", { type: "palvix/logout", payload: 1, meta: [2] }],
  ["palvix/seed-workspace-auth", { workspaces: [seed] }],
  ["palvix/confirm-sign-out", { scope: "account", email: "ana" }],
  ["incoming-call/prepare-accept", "m", uuid],
  ["incoming-call/set", null],
  ["clip-spool:append", text(8), 0, new Uint8Array(1), clip],
  ["notifications/create-direct", { title: "Hi", tag: "t", actions: [] }],
  ["computer-control/execute", { action: "left_click_drag", path: [point, point] }],
  ["transcription-dock/move", -100_000],
];

const REFUSED: [DesktopIpcChannel, ...unknown[]][] = [
  ["wcv/mount", { ...mount, partition: "p" }],
  ["wcv/mount", { ...mount, initialBounds: { ...point, width: -1, height: 1 } }],
  ["wcv/reload", { serverId: "s", tabId: "t", force: true }],
  ["server-view/open-url-in-new-tab", "file:///etc/hosts"],
  ["palvix/pending-login-commit", login],
  ["palvix/seed-workspace-auth", { workspaces: [{ ...seed, userHash: text(32) }] }],
  ["palvix/seed-workspace-auth", { workspaces: Array(10_001).fill(seed) }],
  ["palvix/confirm-sign-out", { scope: "account" }],
  ["palvix/confirm-sign-out", { scope: "all", email: "ana" }],
  ["palvix/confirm-sign-out", { scope: "none" }],
  ["chrome-bar/show-error", { title: `${text(199)}  `, message: "m" }],
  ["chrome-bar/show-error", { title: "  ", message: "m" }],
  ["incoming-call/prepare-accept", "m", uuid.slice(1)],
  ["incoming-call/set", { ...ring, expires_at: 0 }],
  ["clip-spool:append", text(7), 0, new Uint8Array(1), clip],
  ["clip-spool:append", text(8), -1, new Uint8Array(1), clip],
  ["clip-spool:append", text(8), 0, new Uint8Array(0), clip],
  ["clip-spool:append", text(8), 0, new Uint8Array(1), { ...clip, mimeType: "audio/webm" }],
  ["notifications/create-direct", { title: text(201) }],
  ["notifications/create-direct", { title: "Hi", actions: Array(5).fill({ title: "a" }) }],
  ["computer-control/execute", { action: "left_click_drag", path: [point] }],
  [
    "computer-control/execute",
    { action: "scroll", coordinate: point, scroll_direction: "up", scroll_amount: 0 },
  ],
  ["computer-control/execute", { action: "open_url", url: "ftp://palvix.example/" }],
  ["computer-control/execute", { action: "open_url", url: url + text(2048) }],
  ["call-island/command", "mute"],
  ["external-meeting/audio-level", "", 0.5],
  ["external-meeting/audio-level", "all", 1.5],
  ["clip-camera-overlay/failed", text(20_001)],
];

test("accepts valid arguments unchanged", () => {
  for (const [channel, ...args] of ACCEPTED) {
    // Compares the whole result, so a dropped key or a trimmed string fails too. The channel is
    // the message that identifies the row.
    assert.deepEqual(parseDesktopIpcArgs(channel, args), { success: true, data: args }, channel);
  }
});

test("rejects arguments just outside a contract's limits", () => {
  for (const [channel, ...args] of REFUSED) {
    // Checks only that parsing failed, not which field caused it. The message is cut to 200
    // characters because the row with 10,001 seeds would flood the output.
    assert.equal(
      parseDesktopIpcArgs(channel, args).success,
      false,
      JSON.stringify([channel, args]).slice(0, 200),
    );
  }
});

test("trims a blank caller_name to an empty string", () => {
  const lookup = parseDesktopIpcArgs("incoming-call/set", [ring]);
  // If parsing fails, the expression is `false`, so the comparison fails as well.
  assert.deepEqual(lookup.success && lookup.data, [{ ...ring, caller_name: "" }]);
});
