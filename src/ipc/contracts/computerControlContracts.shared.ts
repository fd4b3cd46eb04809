/*
 * Validates the commands that a page sends to control the computer, and the status and access
 * replies. A command is one strict variant of a union chosen by `action`, so the fields of one
 * action cannot be mixed into another. The access replies embed the same status object that the
 * status channel returns. The builders are passed to `contract` uncalled, and the table is built
 * by a function so that nothing is constructed at import.
 */
import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import {
  httpUrlUpTo,
  list,
  noArgs,
  numberBetween,
  once,
  openRecord,
  point,
  saneText,
  strictRecord,
  successResult,
  text,
  textLike,
  trimmedText,
} from "../schemas.shared.ts";

/**
 * The five flags are required, so a reply cannot leave one unknown; only `platform` and `active`
 * may be missing.
 */
const computerControlStatus = once(() =>
  strictRecord({
    platformSupported: z.boolean(),
    enabled: z.boolean(),
    armed: z.boolean(),
    accessibilityTrusted: z.boolean(),
    screenRecordingGranted: z.boolean(),
    platform: z.optional(z.enum(["darwin", "win32", "linux"])),
    active: z.optional(z.boolean()),
  }),
);

/**
 * `status` is required even when `success` is false, so a failed or cancelled request still
 * reports the current state.
 */
const computerControlAccess = once(() =>
  openRecord({
    success: z.boolean(),
    canceled: z.optional(z.boolean()),
    error: z.optional(saneText()),
    status: computerControlStatus(),
  }),
);

const uiRef = once(() => textLike(/^@[A-Za-z0-9_-]{1,64}:e[0-9]{1,7}$/));
/**
 * Shared by "launch_app" and "read_ui", so both accept the same names.
 */
const appName = once(() => trimmedText(1, 256));

/**
 * An `action` value must belong to one variant only, because Zod uses it to pick the variant and
 * rejects duplicates. Limits apply per action: a drag needs 2 to 100 points, a scroll amount must
 * be above 0 and at most 10,000, and a wait may last 0 to 10 seconds. A "ui_action" accepts any
 * listed operation without `value`, even "set_value", so this schema does not guarantee that a
 * value is there.
 */
export const computerControlCommandSchema = once(() =>
  z.discriminatedUnion("action", [
    z.strictObject({ action: z.literal("screenshot") }),
    z.strictObject({ action: z.literal("cursor_position") }),
    z.strictObject({
      action: z.enum(["mouse_move", "right_click", "middle_click", "double_click", "triple_click"]),
      coordinate: point(),
    }),
    z.strictObject({
      action: z.literal("left_click"),
      coordinate: point(),
      /** Modifier keys to hold during the click. */
      text: z.optional(text(0, 128)),
    }),
    z.strictObject({
      action: z.literal("left_click_drag"),
      path: list(point(), 100).check(z.minLength(2)),
    }),
    z.strictObject({
      action: z.literal("scroll"),
      coordinate: point(),
      scroll_direction: z.enum(["up", "down", "left", "right"]),
      scroll_amount: z.number().check(z.positive(), z.maximum(10_000)),
    }),
    z.strictObject({ action: z.literal("type"), text: text(0, 2000) }),
    z.strictObject({ action: z.literal("key"), text: text(1, 100) }),
    /** In seconds. */
    z.strictObject({ action: z.literal("wait"), duration: numberBetween(0, 10) }),
    z.strictObject({
      action: z.literal("zoom"),
      region: z.tuple([z.number(), z.number(), z.number(), z.number()]),
    }),
    z.strictObject({ action: z.literal("launch_app"), app_name: appName() }),
    z.strictObject({ action: z.literal("open_url"), url: httpUrlUpTo(2048) }),
    z.strictObject({
      action: z.literal("media_control"),
      control: z.enum(["play_pause", "next", "previous", "volume_up", "volume_down", "mute"]),
    }),
    z.strictObject({
      action: z.literal("read_ui"),
      app: z.optional(appName()),
      window_id: z.optional(text(1, 128)),
      ref: z.optional(uiRef()),
      query: z.optional(trimmedText(1, 200)),
    }),
    z.strictObject({
      action: z.literal("ui_action"),
      ref: uiRef(),
      operation: z.enum([
        "click",
        "right_click",
        "set_value",
        "type",
        "clear",
        "select",
        "check",
        "uncheck",
        "toggle",
        "expand",
        "collapse",
        "scroll_to",
        "focus",
      ]),
      value: z.optional(text(0, 10_000)),
    }),
  ]),
);
/**
 * Derived from the schema, so a new variant widens this type and code that handles commands
 * exhaustively stops compiling until it covers it.
 */
export type ComputerControlCommand = z.output<ReturnType<typeof computerControlCommandSchema>>;

/**
 * `z.boolean` can be passed directly as a builder because `contract` calls its builders without
 * arguments.
 */
export const computerControlContracts = () => ({
  /** Besides `ok`, the reply contains the command's own result fields. */
  "computer-control/execute": contract([computerControlCommandSchema], () => openRecord({ ok: z.boolean() })),
  "computer-control/get-status": contract(noArgs, computerControlStatus),
  "computer-control/request-access": contract(noArgs, computerControlAccess),
  "computer-control/stop": contract(noArgs, computerControlAccess),
  "computer-control/turn-off": contract(noArgs, computerControlAccess),
  "computer-control/set-enabled": contract([z.boolean], successResult),
});
