/*
 * Describes what the root window's page may ask of the main process: placing and controlling tab
 * views, showing menus and dialogs, and listing microphones and screen sources. Small schema
 * builders come first and are combined into the channel map at the end. A server id together with
 * a tab id addresses one view. The types for screen sources are derived from the same builders, so
 * schema and type change together.
 */
import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import {
  httpUrl,
  id,
  list,
  noArgs,
  nonNegativeNumber,
  once,
  point,
  positiveInteger,
  positiveNumber,
  saneText,
  strictRecord,
  text,
  title,
  trimmedText,
  workspacePartition,
} from "../schemas.shared.ts";

/**
 * Used where no tab is involved yet, as in "wcv/preconnect".
 */
const serverIdentity = once(() => strictRecord({ serverId: id() }));
/**
 * Parsing trims the ids: a server id sent as " s " reaches the handler as "s". Handlers should use
 * the parsed value as the key, not the raw argument.
 */
const tabIdentity = once(() => strictRecord({ serverId: id(), tabId: id() }));

/** In the window's content coordinates. */
const viewBounds = once(() =>
  strictRecord({
    x: z.number(),
    y: z.number(),
    width: nonNegativeNumber(),
    height: nonNegativeNumber(),
  }),
);

/**
 * Both URLs must pass the HTTP check, the server's own and the one to load. Bounds and `activate`
 * may be left out, so the handler has to cope with a view that has no initial position.
 */
const mountRequest = () =>
  strictRecord({
    serverId: id(),
    serverUrl: httpUrl(),
    tabId: id(),
    url: httpUrl(),
    partition: workspacePartition(),
    initialBounds: z.optional(viewBounds()),
    activate: z.optional(z.boolean()),
  });

/**
 * Here the bounds are required, unlike in a mount request, where they may be absent.
 */
const boundsRequest = () => strictRecord({ serverId: id(), tabId: id(), bounds: viewBounds() });
const reloadRequest = () =>
  strictRecord({ serverId: id(), tabId: id(), ignoreCache: z.optional(z.boolean()) });
const navigationRequest = () =>
  strictRecord({
    serverId: id(),
    tabId: id(),
    url: httpUrl(),
    /** For a navigation that the user did not ask for: does nothing if the home tab is in a call or holds a clip. */
    unlessOccupied: z.optional(z.boolean()),
  });
/**
 * Without `keepTabId` the request names just the server, so the handler must cover both forms.
 */
const closeTabsRequest = () => strictRecord({ serverId: id(), keepTabId: z.optional(id()) });

/**
 * The `type` field selects the branch, and strict objects refuse keys of another branch: a
 * separator with a label fails, and so does a header with `enabled`. Only the "item" branch has an
 * id, so the menu's reply can refer to nothing else.
 */
const menuItem = () =>
  z.discriminatedUnion("type", [
    z.strictObject({ type: z.literal("separator") }),
    z.strictObject({ type: z.literal("header"), label: trimmedText(1, 200) }),
    z.strictObject({
      type: z.literal("item"),
      id: id(),
      label: trimmedText(1, 200),
      enabled: z.optional(z.boolean()),
      danger: z.optional(z.boolean()),
      checked: z.optional(z.boolean()),
      radio: z.optional(z.boolean()),
    }),
  ]);

/**
 * The list is capped at 1000 entries. An issue in an entry is reported by its position, for
 * example `0.items.3` for the fourth entry of the first argument.
 */
const popupMenu = () => strictRecord({ items: list(menuItem(), 1000), anchor: z.optional(point()) });

const errorDialog = () => strictRecord({ title: title(200), message: trimmedText(1, 1000) });

const microphone = () => strictRecord({ deviceId: id(), label: saneText() });
const microphoneAccess = () => z.enum(["not-determined", "granted", "denied", "restricted", "unknown"]);

/**
 * Serves both as the argument that asks for sources and as the `kind` of each source in the reply,
 * so the two use the same words.
 */
const sourceKind = once(() => z.enum(["screen", "window"]));

/**
 * A size of 0 is accepted but a scale factor of 0 is not, so a consumer can divide by it: 2880
 * pixels at a factor of 2 make 1440.
 */
const display = () =>
  strictRecord({
    label: saneText(),
    width: nonNegativeNumber(),
    height: nonNegativeNumber(),
    scaleFactor: positiveNumber(),
    isPrimary: z.boolean(),
    isInternal: z.boolean(),
  });
/** `width` and `height` are in physical pixels. */
export type DisplayInfo = z.output<ReturnType<typeof display>>;

/**
 * Images travel inside the reply as strings, hence the large limits of 20,000,000 and 5,000,000.
 * The thumbnail field is required but may be empty, whereas the icon and the display may be
 * missing altogether.
 */
const screenSource = () =>
  strictRecord({
    id: id(),
    name: saneText(),
    kind: sourceKind(),
    thumbnailDataURL: text(0, 20_000_000),
    appIconDataURL: z.optional(text(0, 5_000_000)),
    display: z.optional(display()),
  });
export type ScreenSource = z.output<ReturnType<typeof screenSource>>;

/**
 * Access and availability are reported beside the list, so that a page can tell an empty list
 * caused by a missing permission or a locked session from one with nothing to share.
 */
const screenSourceList = () =>
  strictRecord({
    sources: list(screenSource(), 1000),
    hasScreenAccess: z.boolean(),
    screenAvailability: z.enum(["available", "session-locked", "unavailable"]),
    supportsSystemAudio: z.boolean(),
  });
export type ScreenSourceList = z.output<ReturnType<typeof screenSourceList>>;

/** Channels used by the root window's page and the overlay. */
export const rootWindowContracts = () => ({
  "action-bus/get-initial-state": contract(noArgs, z.unknown),
  /** One-way. */
  "root-window/renderer-ready": contract(noArgs),

  /** Replies null when nothing was mounted. */
  "wcv/mount": contract([mountRequest], () => z.nullable(strictRecord({ webContentsId: positiveInteger() }))),
  "wcv/list-views": contract(noArgs, () => z.array(tabIdentity())),
  "wcv/unmount": contract([tabIdentity]),
  "wcv/discard-if-safe": contract([tabIdentity], z.boolean),
  "wcv/preconnect": contract([serverIdentity]),
  "wcv/set-bounds": contract([boundsRequest]),
  "wcv/hide-all": contract(noArgs),
  "wcv/set-active": contract([tabIdentity], z.boolean),
  "wcv/focus": contract([tabIdentity]),
  "wcv/reload": contract([reloadRequest]),
  "wcv/close-tab": contract([tabIdentity], z.boolean),
  "wcv/close-tabs": contract([closeTabsRequest], z.boolean),
  "wcv/navigate": contract([navigationRequest]),
  "wcv/copy-url": contract([tabIdentity], z.boolean),

  /** Replies with the id of the chosen item, or null when the menu closed without a choice. */
  "chrome-bar/show-popup-menu": contract([popupMenu], () => z.nullable(id())),
  "chrome-bar/show-application-menu": contract([point]),
  "chrome-bar/report-ai-content": contract(noArgs),
  "chrome-bar/show-error": contract([errorDialog]),
  "server-view/show-tab-context-menu": contract([tabIdentity, point]),

  "external-meeting/list-microphones": contract(noArgs, () => list(microphone(), 1000)),
  "external-meeting/microphone-access-status": contract(noArgs, microphoneAccess),
  "external-meeting/open-microphone-settings": contract(noArgs),

  "screen-share/list-sources": contract([sourceKind], screenSourceList),
  "screen-share/open-permission-settings": contract(noArgs),
  "overlay/ready": contract(noArgs),
});
