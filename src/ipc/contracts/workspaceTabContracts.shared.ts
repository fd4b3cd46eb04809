/*
 * Defines the channels through which a hosted page acts on its own tab: opening URLs, writing to
 * the clipboard, retiring popups, running an integration's OAuth flow and reporting media state.
 * Requests mostly reply with a boolean, while the reports at the end have no reply schema. Popup
 * retirement takes two calls: the first replies with a nonce or false, and the nonce is then the
 * argument of the second. Channel names in brackets are shared constants, so that both sides use
 * the same string.
 */
import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import { MAX_PAGE_LEAVING_URL_LENGTH, PAGE_LEAVING_CHANNEL } from "../pageLeaving.shared.ts";
import {
  externalUrl,
  httpUrl,
  noArgs,
  once,
  pkceChallenge,
  strictRecord,
  text,
  WORKSPACE_CLIPBOARD_WRITE_CHANNEL,
  WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL,
  WORKSPACE_TOUCH_GESTURE_CHANNEL,
} from "../schemas.shared.ts";

const MAX_WORKSPACE_CLIPBOARD_TEXT_LENGTH = 1_000_000;

/**
 * The lower limit of 0 lets a page write an empty text.
 */
const workspaceClipboardText = () => text(0, MAX_WORKSPACE_CLIPBOARD_TEXT_LENGTH);
/**
 * Both levels are optional, so a page may omit the argument, send `{}` or send `{ background: true
 * }`. The handler must treat the first two alike.
 */
const newTabOptions = () => z.optional(strictRecord({ background: z.optional(z.boolean()) }));
/**
 * False takes the place of the challenge when none is given. A caller has to rule it out before
 * passing the value on, since the completing channel accepts a challenge and not false.
 */
const pkceChallengeOrFalse = once(() => z.union([pkceChallenge(), z.literal(false)]));
const mediaAccess = () => strictRecord({ camera: z.boolean(), microphone: z.boolean() });

/**
 * Reports about a meeting or the observer carry `state` alone, while those about a track also need
 * `mediaType`. So "active" without a media type matches no member and is refused.
 */
const mediaReport = () =>
  z.union([
    strictRecord({ state: z.literal("observer-ready") }),
    strictRecord({ state: z.enum(["meeting-active", "meeting-inactive"]) }),
    strictRecord({
      mediaType: z.enum(["audio", "video"]),
      state: z.enum(["active", "inactive", "inactive-source-ended"]),
    }),
  ]);

/** Channels that a hosted page uses for its own tab. */
export const workspaceTabContracts = () => ({
  "server-view/get-url": contract(noArgs, () => z.optional(httpUrl())),
  "server-view/open-url-in-new-tab": contract([externalUrl, newTabOptions]),
  "server-view/move-live-session-to-tab": contract([httpUrl], z.boolean),
  "server-view/recover-workspace-boot": contract([httpUrl], z.boolean),
  "server-view/is-workspace-foreground": contract(noArgs, z.boolean),
  [WORKSPACE_CLIPBOARD_WRITE_CHANNEL]: contract([workspaceClipboardText], z.boolean),

  /** Replies with a single-use nonce for "server-view/complete-popup-retirement". */
  "server-view/begin-popup-retirement": contract(noArgs, pkceChallengeOrFalse),
  "server-view/complete-popup-retirement": contract([pkceChallenge], z.boolean),

  "server-view/prepare-integration-oauth": contract(noArgs, pkceChallengeOrFalse),
  "server-view/get-integration-oauth-loopback-port": contract(noArgs, () =>
    z.union([z.number(), z.literal(false)]),
  ),
  "server-view/start-integration-oauth": contract([httpUrl], z.boolean),
  "server-view/cancel-integration-oauth": contract(noArgs, z.boolean),

  "workspace/request-app-update": contract(noArgs, z.boolean),
  "workspace/open-capture-permission-settings": contract(
    [() => z.enum(["microphone", "camera", "system"])],
    z.boolean,
  ),
  "workspace/open-notification-settings": contract(noArgs, z.boolean),
  "workspace/media-access-never-asked": contract(noArgs, mediaAccess),
  "clip/set-unsaved-state": contract([z.boolean], z.boolean),

  // Synchronous.
  "workspace-view/can-show-dialog": contract(noArgs, z.boolean),

  // One-way.
  [WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL]: contract([() => z.enum(["light", "dark"])]),
  [WORKSPACE_TOUCH_GESTURE_CHANNEL]: contract(noArgs),
  "workspace-view/history-button": contract([() => z.enum(["back", "forward"])]),
  [PAGE_LEAVING_CHANNEL]: contract([() => z.nullable(text(1, MAX_PAGE_LEAVING_URL_LENGTH))]),
  "workspace-media/state-changed": contract([mediaReport]),
});
