/*
 * Lists the saved clips, each with a player, its date, its author and its length. Players are
 * looked up by clip id and reused, so rendering the list again moves the existing video elements
 * into the new one.
 */
import type { SavedClip, WorkspaceContents } from "../../sampleContent.ts";
import { element } from "../element.ts";

export function formatDuration(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  // Rounds down to whole seconds: 65,900 ms gives "1:05". Minutes are not split into hours, so an
  // hour reads "60:00".
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** Kept by clip, so that a clip goes on playing while the view around it is rendered again. */
const players = new Map<string, HTMLVideoElement>();

function getPlayer(id: string): HTMLVideoElement {
  let player = players.get(id);
  if (!player) {
    player = element("video", { src: `/api/v1/web/clips/${id}`, controls: true, preload: "metadata" });
    players.set(id, player);
  }
  return player;
}

function showClip({ id, by, recordedAt, durationMs }: SavedClip): HTMLElement {
  const when = new Date(recordedAt).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
  return element(
    "li",
    {},
    getPlayer(id),
    element("b", {}, `Clip of ${when}`),
    element("small", {}, `${by}, ${formatDuration(durationMs)}`),
  );
}

export const listClips = ({ clips }: WorkspaceContents) =>
  element("ul", { class: "clips" }, ...clips.map(showClip));
