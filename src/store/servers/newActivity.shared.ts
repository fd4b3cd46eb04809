/*
 * Detects rises in the global unread badge. A subscription that runs before each dispatch decides
 * whether the action is a workspace's first badge report and leaves the answer in `isFirstReport`;
 * the badge watcher then reads it when the global badge changes.
 */
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { WORKSPACE_VIEW_UNREAD_CHANGED } from "../actions.shared.ts";
import { getState, select, subscribeBeforeDispatch, watch } from "../store.shared.ts";
import { selectGlobalBadge } from "./globalBadge.shared.ts";
import { findServerIndexByReference } from "./serverPatches.shared.ts";

type Badge = Server["badge"];

function rank(badge: Badge): number {
  // Places "•" between 0 and 1, so going from "•" to 1 is a rise and from 1 to "•" is not.
  return badge === "•" ? 0.5 : (badge ?? 0);
}

/**
 * Calls `onNewActivity`, with the previous global badge, when more becomes unread. Badges are not saved, so the first
 * one that a workspace reports after a start counts as already known.
 */
export function watchNewActivity(onNewActivity: (previous: Badge) => void): Undo {
  const known = new Set(
    getState()
      .servers.filter(({ badge }) => badge !== undefined)
      .map(getServerId),
  );
  let isFirstReport = false;
  const stopTracking = subscribeBeforeDispatch(({ type, payload }) => {
    // Cleared on every action, so a first report that left the global badge unchanged cannot
    // silence a later rise.
    isFirstReport = false;
    if (type !== WORKSPACE_VIEW_UNREAD_CHANGED) return;
    const { servers } = getState();
    const server = servers[findServerIndexByReference(servers, payload.url)];
    if (!server) return;
    isFirstReport = !known.has(getServerId(server));
    known.add(getServerId(server));
  });

  let current = select(selectGlobalBadge);
  const stopWatching = watch(selectGlobalBadge, (badge) => {
    const previous = current;
    // Updated for ignored changes too, so the next comparison starts from the latest badge.
    current = badge;
    if (!isFirstReport && rank(badge) > rank(previous)) onNewActivity(previous);
  });
  return combineUndos(stopTracking, stopWatching);
}
