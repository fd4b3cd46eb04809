import type { EventEmitter } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { getPath } from "../application/paths.ts";

/** A snapshot of what one `show()` call displayed. */
export interface ShownNotification {
  readonly id: number;
  readonly title: string;
  readonly subtitle: string;
  readonly body: string;
  readonly silent: boolean;
  /** A data URL, or "" if there is no icon. */
  readonly icon: string;
  readonly actions: readonly string[];
  readonly replyPlaceholder: string | undefined;
  readonly urgency: string;
  readonly timeoutType: string;
  readonly toastXml: string;
}

export interface Posted {
  readonly shown: ShownNotification;
  readonly nativeId: string;
  readonly groupId: string;
  /**
   * The `Notification` that receives the events, unless it has been garbage-collected. None if it was shown by
   * an earlier run.
   */
  owner?: WeakRef<EventEmitter>;
  /** Whether the toast has moved to the Windows action centre, where it can still be clicked. */
  hasTimedOut?: boolean;
}

let posted: Map<number, Posted> | undefined;
let lastId = 0;

const getFile = () => join(getPath("appData"), "stand-in-notification-centre.json");

/** On macOS and Windows, notifications stay until the user removes them, even if the application has ended. */
const outlivesApplication = () => process.platform !== "linux";

function readEarlierRuns(): Posted[] {
  try {
    return outlivesApplication() ? JSON.parse(readFileSync(getFile(), "utf8")) : [];
  } catch {
    return [];
  }
}

function save(): void {
  if (!outlivesApplication()) return;
  const file = getFile();
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify([...getPosted().values()].map(({ owner: _, ...rest }) => rest)));
}

/** By the id of the snapshot, in the order in which they were shown. */
export function getPosted(): ReadonlyMap<number, Posted> {
  if (!posted) {
    posted = new Map(readEarlierRuns().map((notification) => [notification.shown.id, notification]));
    lastId = Math.max(lastId, ...posted.keys());
  }
  return posted;
}

export function post(
  notification: Omit<Posted, "shown"> & { readonly shown: Omit<ShownNotification, "id"> },
): Posted {
  const all = getPosted() as Map<number, Posted>;
  lastId += 1;
  const added = { ...notification, shown: { id: lastId, ...notification.shown } };
  all.set(lastId, added);
  save();
  return added;
}

export function remove(id: number): void {
  if ((getPosted() as Map<number, Posted>).delete(id)) save();
}
