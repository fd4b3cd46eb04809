/*
 * Pins down what a click on a toast does once the run that showed it may be gone. Launch arguments
 * are built with the real encoders, or forged by hand to get past their validation, and passed to
 * `resolveToastActivation` with one known workspace and one live toast. The last test covers the
 * notification ids that carry the same argument on macOS.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { test } from "node:test";
import { resolveToastActivation } from "./toastActivation.ts";
import {
  buildMacNotificationId,
  currentToastRunId,
  encodeDownloadLaunchArguments,
  encodeToastLaunchArguments,
  readMacNotificationLaunch,
} from "./toastLaunchArguments.ts";

const serverReference = "palvix:workspace-user:7";
const earlier = { runId: randomUUID(), serverReference };
const encode = (targetUrl?: string) => encodeToastLaunchArguments({ ...earlier, targetUrl })!;
/**
 * Pads to an exact length: 1025 is one above the target URL limit, so the encoder falls back to
 * the workspace alone, while 900 still fits once wrapped in JSON and base64url.
 */
const url = (length: number) => "https://here.example/".padEnd(length, "x");
const known = {
  isKnownServer: (reference: string) => reference === serverReference,
  isLiveToast: (id: string) => id === "live",
};

test("routes clicks on the toasts of an earlier run", () => {
  // The explicit `targetUrl: undefined` matters, because strict `deepEqual` tells an undefined
  // property from a missing one and the resolver sets the key in each route.
  const toWorkspace = { kind: "route", serverReference, targetUrl: undefined };
  const reveal = { kind: "reveal" };
  // Skips the encoder's checks, so these cases prove that the decoder validates for itself.
  const forge = (content: unknown) =>
    `zorbel-toast:v1:${Buffer.from(JSON.stringify(content)).toString("base64url")}`;
  const cases: [name: string, type: string, args: string, decision: object][] = [
    ["target", "click", encode(url(900)), { ...toWorkspace, targetUrl: url(900) }],
    ["long target", "click", encode(url(1025)), toWorkspace],
    ["http target", "click", encode("http://here.example/"), toWorkspace],
    ["no target", "click", encode(), toWorkspace],
    ["button", "action", `type=action&action=0&launch=${encode()}&tag=old`, toWorkspace],
    ["live button", "action", `type=action&action=0&launch=${encode()}&tag=live`, { kind: "ignore" }],
    ["this run", "click", encodeToastLaunchArguments({ ...earlier, runId: currentToastRunId })!, reveal],
    ["removed workspace", "click", forge({ ...earlier, serverReference: "other" }), reveal],
    ["unknown field", "click", forge({ ...earlier, run: "calc" }), reveal],
    ["file target", "click", forge({ ...earlier, targetUrl: "file:///etc/passwd" }), reveal],
    ["nonsense", "click", "zorbel-toast:v1:%%", reveal],
    ["other type", "dismissed", encode(), { kind: "ignore" }],
  ];
  for (const [name, type, args, decision] of cases) {
    assert.deepEqual(resolveToastActivation({ type, arguments: args }, known), decision, name);
  }
});

// Arguments that fail the download decoder go on to the toast decoder, whose prefix does not
// match, hence "reveal".
test("shows a download only by its absolute path", () => {
  const launch = (path: string) => `zorbel-download:v1:${Buffer.from(path).toString("base64url")}`;
  const decide = (args: string) => resolveToastActivation({ type: "click", arguments: args }, known).kind;
  assert.deepEqual(
    [encodeDownloadLaunchArguments("/tmp/a b.csv")!, launch("a.csv"), launch("/tmp/a\0b")].map(decide),
    ["show-download", "reveal", "reveal"],
  );
  assert.equal(encodeDownloadLaunchArguments("a.csv"), undefined);
});

test("a macOS notification's id carries its launch argument", () => {
  assert.equal(readMacNotificationLaunch(buildMacNotificationId(encode())), encode());
  // A plain UUID has no "." separator, so it reads as an id without a launch argument.
  assert.equal(readMacNotificationLaunch(randomUUID()), undefined);
});
