import { type DesktopCapturerSource, screen } from "electron";
import { t } from "../i18n/translate.shared.ts";
import type { DisplayInfo } from "../ipc/contracts/rootWindowContracts.shared.ts";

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

/** Describes the current displays by id. Displays with the same name are numbered. */
export function buildDisplayInfoLookup(): Map<number, DisplayInfo> {
  const displays = screen.getAllDisplays();
  const primaryId = screen.getPrimaryDisplay().id;
  let unnamed = 0;
  const names = displays.map(({ internal, label }) => {
    if (internal) return t("screenSharing.display.builtIn");
    if (label) return label;
    unnamed += 1;
    return t("screenSharing.display.external", { count: unnamed });
  });
  const labels = names.map((label, index) => {
    if (names.indexOf(label) === names.lastIndexOf(label)) return label;
    const count = names.slice(0, index + 1).filter((name) => name === label).length;
    return t("screenSharing.display.duplicate", { label, count });
  });
  return new Map(
    displays.map(({ id, size, scaleFactor, internal }, index) => [
      id,
      {
        label: labels[index]!,
        width: Math.round(size.width * scaleFactor),
        height: Math.round(size.height * scaleFactor),
        scaleFactor,
        isPrimary: id === primaryId,
        isInternal: internal,
      },
    ]),
  );
}

/** Returns the name that the user knows the source by: a screen is named after its display. */
export function resolveCaptureSourceName(source: DesktopCapturerSource | undefined): string | null {
  const displayId = resolveDisplayIdForSource(source);
  const display = displayId === null ? undefined : buildDisplayInfoLookup().get(displayId);
  return display?.label || source?.name || null;
}
