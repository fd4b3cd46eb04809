import { type DesktopCapturerSource, screen } from "electron";

/** Returns the id of the display that a screen source shows, or null if that cannot be told. */
export function resolveDisplayIdForSource(
  source: Pick<DesktopCapturerSource, "id" | "display_id"> | undefined,
): number | null {
  if (!source?.id.startsWith("screen:")) return null;
  const displayId = Number.parseInt(source.display_id, 10);
  return Number.isNaN(displayId) ? resolveDisplayIdFromSourceId(source.id) : displayId;
}

/** Only on macOS is the number in "screen:<number>:0" a display id. Elsewhere it is a position in a list. */
function resolveDisplayIdFromSourceId(sourceId: string): number | null {
  const number = Number.parseInt(sourceId.split(":")[1] ?? "", 10);
  if (Number.isNaN(number)) return null;
  if (process.platform === "darwin") return number;
  const displays = screen.getAllDisplays();
  return number === 0 && displays.length === 1 ? displays[0]!.id : null;
}
