/*
 * Checks the pill's wording, dots and timer as plain values, without a page. States are built from
 * a basic share, and each row is flattened into one string so that a case fits on a line.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CapturePillState } from "../../screenSharing/pill/capturePillState.shared.ts";
import { describeRow, describeTimer, getChipDot } from "./pillView.ts";

/**
 * Sharing since 0 makes the `now` passed to describeTimer equal to the time elapsed.
 */
const SHARE: CapturePillState = {
  isSharing: true,
  isStopPending: false,
  stopFailed: false,
  isCollapsed: false,
  purpose: "screen-share",
  sharingSinceMs: 0,
};
/**
 * The changes are spread last, so a case can override the purpose or the sharing flags as well.
 */
const clip = (state: NonNullable<CapturePillState["clip"]>, changes: Partial<CapturePillState> = {}) => ({
  ...SHARE,
  purpose: "clip" as const,
  clip: state,
  ...changes,
});

/** The row as "tone label [middle] stop", with a "~" before a disabled button. */
function read(state: CapturePillState): string {
  const { dot, label, middle, stop } = describeRow(state)!;
  const button = (text: string, isDisabled: boolean) => `[${isDisabled ? "~" : ""}${text}]`;
  const buttons = [
    ...(middle ? [button(middle.text, middle.isDisabled)] : []),
    button(stop.text, stop.isDisabled),
  ];
  // A "*" after the tone marks a pulsing dot.
  return [dot.tone + (dot.isPulsing ? "*" : ""), label, ...buttons].join(" ");
}

test("describes each state of a share and of a clip", () => {
  const recording = { status: "recording", elapsedMs: 0 } as const;
  const saving = { status: "saving", elapsedMs: 0, uploadProgress: 42.9 } as const;
  // The source name "$&" is a replacement pattern of String.replace and has to come out unchanged.
  // The progress of 42.9 must be rounded down to 42. A clip purpose without a clip gets the
  // general label and no middle button.
  const cases: [expected: string, state: CapturePillState][] = [
    ["sharing Sharing your screen [Stop sharing]", SHARE],
    ["sharing Sharing $& [Stop sharing]", { ...SHARE, sourceName: "$&" }],
    ["sharing Sharing your screen [~Stopping…]", { ...SHARE, isStopPending: true }],
    ["paused Couldn’t stop — try again [Stop sharing]", { ...SHARE, stopFailed: true }],
    ["live Clip Recording [Stop & save]", { ...SHARE, purpose: "clip" }],
    ["pending* Starting in 3… [Cancel]", clip({ status: "countdown", elapsedMs: 0, remainingSeconds: 3 })],
    ["live* Recording clip [Pause] [Stop & save]", clip(recording)],
    ["live* Recording clip [~Pause] [~Stopping…]", clip(recording, { isClipStopPending: true })],
    ["paused Paused [Resume] [Stop & save]", clip({ status: "paused", elapsedMs: 0 })],
    ["pending Clip uploading 42% [~Stop & save]", clip(saving, { isSharing: false, isClipSaving: true })],
  ];
  for (const [expected, state] of cases) assert.equal(read(state), expected);
  assert.equal(describeRow({ ...SHARE, isSharing: false }), undefined);
});

test("counts a share and a recording clip on, up to the clip's longest duration", () => {
  // With a limit of 120 000 ms, the last minute begins at 60 000 ms, one second after the clip's
  // 59 000.
  const clipTimer = (status: "recording" | "paused", now: number, isCollapsed = false) =>
    describeTimer(clip({ status, elapsedMs: 59_000, maxDurationMs: 120_000 }, { isCollapsed }), 0, now).text;
  assert.equal(describeTimer(SHARE, 0, 7999).text, "00:07");
  assert.equal(describeTimer(SHARE, 0, 3_600_000).text, "1:00:00");
  assert.equal(clipTimer("recording", 500), "00:59");
  // 59 000 + 2000 gives 61 000 ms, which is inside the last minute. The collapsed pill shows the
  // same time without the note.
  assert.equal(clipTimer("recording", 2000), "01:01 · 1 min left");
  assert.equal(clipTimer("recording", 2000, true), "01:01");
  // 59 000 + 900 000 exceeds the limit and is capped at 120 000 ms.
  assert.equal(clipTimer("recording", 900_000), "02:00 · 1 min left");
  // A paused clip stays at its elapsedMs, however late it is.
  assert.equal(clipTimer("paused", 900_000), "00:59");
  assert.equal(getChipDot(SHARE).tone, "sharing");
});
