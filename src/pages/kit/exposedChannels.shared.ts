/*
 * Decides which IPC channels each page may use. Both exported predicates first compare the name
 * with the page's fixed list, and the root window also accepts whole prefixes. What remains is
 * tried as an atom channel, where the key and the kind of use decide together.
 */
import {
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
} from "../../store/actionBusProtocol.shared.ts";
import {
  MAIN_OWNED_ATOM_KEYS,
  OVERLAY_WRITABLE_ATOM_KEYS,
  PERSISTED_ATOM_KEYS,
} from "../../store/atomKeys.shared.ts";

/**
 * The anchors make the whole name count, so `atom-state/currentView/set/more` does not match.
 */
const ATOM_CHANNEL = /^atom-state\/([A-Za-z0-9]+)(?:\/(initial|set|value))?$/;

/** True if a trusted page may use this atom channel. `writableKeys` limits the settings it may write. */
function isExposedAtomChannel(
  channel: string,
  writableKeys: readonly string[] = PERSISTED_ATOM_KEYS,
): boolean {
  const [, key = "", use] = ATOM_CHANNEL.exec(channel) ?? [];
  // This comes first, so a main-owned key can never be written from a page, even if it is also in
  // `writableKeys`.
  if (isOneOf(MAIN_OWNED_ATOM_KEYS, key)) return use === undefined || use === "initial";
  if (!isOneOf(PERSISTED_ATOM_KEYS, key)) return false;
  return use === "initial" || use === "value" || (use === "set" && isOneOf(writableKeys, key));
}

function isOneOf(keys: readonly string[], key: string): boolean {
  return keys.includes(key);
}

const ROOT_WINDOW_EXPOSED_CHANNELS = [
  "activate-tab-by-url",
  "close-tab",
  "reload-tab",
  "root-window/renderer-ready",
  "server-view/show-tab-context-menu",
  "external-meeting/list-microphones",
  "external-meeting/microphone-access-status",
  "external-meeting/open-microphone-settings",
];

/**
 * The trailing slash matters: `palvix/anything` passes, but `palvix` does not. A new channel under
 * one of these prefixes is exposed without further listing.
 */
const ROOT_WINDOW_EXPOSED_CHANNEL_PREFIXES = [
  "action-bus/",
  "chrome-bar/",
  "computer-control/",
  "palvix/",
  "wcv/",
];

export function isExposedToRootWindow(channel: string): boolean {
  return (
    ROOT_WINDOW_EXPOSED_CHANNELS.includes(channel) ||
    ROOT_WINDOW_EXPOSED_CHANNEL_PREFIXES.some((prefix) => channel.startsWith(prefix)) ||
    isExposedAtomChannel(channel)
  );
}

/**
 * These names must match exactly, so a new action-bus channel stays closed to the overlay until it
 * is added here.
 */
const OVERLAY_EXPOSED_CHANNELS: readonly string[] = [
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
  "screen-share/list-sources",
  "screen-share/open-permission-settings",
];

export function isExposedToOverlay(channel: string): boolean {
  return (
    OVERLAY_EXPOSED_CHANNELS.includes(channel) || isExposedAtomChannel(channel, OVERLAY_WRITABLE_ATOM_KEYS)
  );
}
