/*
 * Lists the messages that auxiliary windows send, with a schema for each argument. None of the
 * entries has a reply schema, so a sender gets no answer through these contracts. Commands are
 * closed enums, and the card height, dock position and audio level are bounded numbers, which
 * spares the listeners their own range checks.
 */
import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import { id, noArgs, numberBetween, point, saneText } from "../schemas.shared.ts";

/**
 * Spread into the "call-island/command" enum, which adds "open". A command added here is therefore
 * accepted from the island at once, and its listener must handle it.
 */
export const DESKTOP_CALL_COMMANDS = ["toggle-mic", "toggle-camera", "leave"] as const;

/**
 * Both limits are inclusive and fractions fail: 2000 passes, while 2001, -1 and 10.5 are refused.
 */
const contentHeight = () => z.int().check(z.minimum(0), z.maximum(2000));
/** A y position in screen coordinates. */
const pointerPosition = () => numberBetween(-100_000, 100_000);
const audioLevel = () => numberBetween(0, 1);

/** One-way messages from the app's own auxiliary windows. */
export const ownedWindowContracts = () => ({
  "screen-sharing-overlay/ready": contract(noArgs),
  "screen-sharing-overlay/request-state": contract(noArgs),
  "screen-sharing-overlay/toggle-collapsed": contract(noArgs),
  "screen-sharing-overlay/stop": contract(noArgs),
  "screen-sharing-overlay/clip-command": contract([() => z.enum(["pause", "resume", "stop"])]),

  "clip-camera-overlay/ready": contract(noArgs),
  /** The argument is the failure reason. */
  "clip-camera-overlay/failed": contract([saneText]),

  "native-card/ready": contract(noArgs),
  "native-card/action": contract([id, () => z.enum(["primary", "secondary", "dismiss"])]),
  "native-card/open-menu": contract([id, point]),
  "native-card/resize": contract([contentHeight]),

  "transcription-dock/ready": contract(noArgs),
  "transcription-dock/command": contract([() => z.enum(["open", "pause", "resume", "stop"])]),
  "transcription-dock/hover": contract([z.boolean]),
  "transcription-dock/move": contract([pointerPosition]),

  "call-island/ready": contract(noArgs),
  "call-island/hover": contract([z.boolean]),
  "call-island/command": contract([() => z.enum([...DESKTOP_CALL_COMMANDS, "open"])]),

  "external-meeting/capture-error": contract([saneText]),
  "external-meeting/auth-expired": contract(noArgs),
  /** Arguments: the capture source and its status. */
  "external-meeting/capture-status": contract([id, id]),
  "external-meeting/audio-level": contract([id, audioLevel]),
});
