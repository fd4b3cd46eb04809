/*
 * Validates the clip spool, screen-sharing and recording messages of a hosted page. Clip metadata
 * is kept as a bare set of fields, because it is an argument of its own when a chunk is appended
 * but is merged into the take when one is recovered. Channels that show optional state take a
 * nullable object, so the argument must be given even when it is null. As in the other tables,
 * builders are passed uncalled and run on first access.
 */
import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import {
  acceptedResult,
  atMost,
  bytes,
  CLIP_SPOOL_APPEND_CHANNEL,
  CLIP_SPOOL_RELEASE_CHANNEL,
  CLIP_SPOOL_TAKE_RECOVERED_CHANNEL,
  noArgs,
  nonNegativeInteger,
  nonNegativeNumber,
  normalizedPoint,
  numberBetween,
  once,
  positiveNumber,
  strictRecord,
  textLike,
  trimmedText,
} from "../schemas.shared.ts";

/**
 * `as const` keeps the literal strings, so the parsed reply has these two reasons as its type
 * instead of `string`.
 */
const DESKTOP_SCREEN_CAPTURE_FAILURE_REASONS = [
  "permission-recovery-cancelled",
  "stale-permission-recovery-cancelled",
] as const;

/**
 * Seven characters fail and eight pass; characters such as dots and slashes are refused.
 */
export const clipSpoolTakeId = once(() => textLike(/^[A-Za-z0-9_-]{8,64}$/));

/**
 * Returns fields, not a schema, so callers can spread them. The MIME pattern allows one semicolon:
 * "video/webm;codecs=vp9,opus" passes, while "audio/webm" or a second parameter after another
 * semicolon fails. The longest duration, 86,400,000 ms, is 24 hours.
 */
export const clipSpoolMeta = once(() => ({
  mimeType: z.string().check(atMost(128), z.regex(/^video\/[A-Za-z0-9_.+-]+(?:;[A-Za-z0-9_ =.,"+-]*)?$/)),
  durationMs: numberBetween(0, 86_400_000),
  source: textLike(/^[a-z_]{1,32}$/),
}));

/**
 * Refuses an empty chunk. The recovered take below uses plain `bytes()`, without this check.
 */
const chunk = () => bytes().check(z.refine((value) => value.byteLength > 0));

const recoveredClipTake = () =>
  strictRecord({
    ...clipSpoolMeta(),
    takeId: clipSpoolTakeId(),
    chunkCount: nonNegativeInteger(),
    bytes: bytes(),
  });

/**
 * `remainingSeconds` must be a whole number from 0 to 60, whereas `elapsedMs` may be fractional
 * and has no upper limit here.
 */
const clipRecordingState = once(() =>
  strictRecord({
    status: z.enum(["countdown", "recording", "paused", "saving"]),
    elapsedMs: nonNegativeNumber(),
    uploadProgress: z.optional(numberBetween(0, 100)),
    remainingSeconds: z.optional(z.int().check(z.minimum(0), z.maximum(60))),
    maxDurationMs: z.optional(positiveNumber()),
    cameraOnly: z.optional(z.boolean()),
  }),
);
export type ClipRecordingState = z.output<ReturnType<typeof clipRecordingState>>;

/**
 * Only `position` is required; the label may be an empty string.
 */
const clipCameraRequest = () =>
  strictRecord({
    cameraLabel: z.optional(trimmedText(0, 512)),
    allowCapturedPreview: z.optional(z.boolean()),
    position: normalizedPoint(),
  });

/** Channels that a hosted page uses to start and control screen sharing and clips. */
export const captureContracts = () => ({
  /** Arguments: take id, chunk index, chunk bytes and the take's metadata. */
  [CLIP_SPOOL_APPEND_CHANNEL]: contract(
    [clipSpoolTakeId, nonNegativeInteger, chunk, () => strictRecord(clipSpoolMeta())],
    z.boolean,
  ),
  /** One-way. */
  [CLIP_SPOOL_RELEASE_CHANNEL]: contract([clipSpoolTakeId]),
  [CLIP_SPOOL_TAKE_RECOVERED_CHANNEL]: contract(noArgs, () => z.nullable(recoveredClipTake())),

  /** The second argument says whether to include system audio. */
  "screen-share/set-preferred-source-kind": contract(
    [() => z.enum(["screen", "window"]), () => z.optional(z.boolean())],
    acceptedResult,
  ),
  "screen-share/set-capture-purpose": contract([() => z.enum(["screen-share", "clip"])], acceptedResult),
  "screen-share/set-clip-recording-state": contract([() => z.nullable(clipRecordingState())], acceptedResult),
  "screen-share/set-clip-camera-overlay": contract([() => z.nullable(clipCameraRequest())], acceptedResult),
  "screen-share/consume-system-audio-declined": contract(noArgs, z.boolean),
  "screen-share/consume-failure-reason": contract(noArgs, () =>
    z.nullable(z.enum(DESKTOP_SCREEN_CAPTURE_FAILURE_REASONS)),
  ),

  // One-way.
  "screen-sharing/state-changed": contract([
    () => strictRecord({ state: z.enum(["active", "tracked-stop", "capture-failed"]) }),
  ]),
  "clip-recorder/open-ack": contract(noArgs),
});
