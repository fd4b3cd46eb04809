import { type DesktopCapturerSource, desktopCapturer, type NativeImage } from "electron";
import { getScreenRecordingStatus } from "../../calls/permissions/screenCaptureAccess.ts";
import type { ScreenSource, ScreenSourceList } from "../../ipc/contracts/rootWindowContracts.shared.ts";
import { createConcurrencyLimiter } from "../../lang/concurrency.shared.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { supportsScreenShareSystemAudio } from "../../platform/captureSupport.shared.ts";
import { isSessionLocked } from "../../platform/sessionLock.ts";
import { buildDisplayInfoLookup, resolveDisplayIdForSource } from "../sourceDisplays.ts";

const DEFAULT_THUMBNAIL = { width: 480, height: 300 };
const NO_THUMBNAIL = { width: 0, height: 0 };
const THUMBNAIL_JPEG_QUALITY = 72;
const SOURCE_ENUMERATION_TIMEOUT_MS = 15_000;
/** How long a lookup waits for a running listing, which the OS may never finish. */
const LISTING_GRACE_MS = 2000;

type SourceKind = ScreenSource["kind"];

function toThumbnailDataURL(image: NativeImage | undefined): string {
  if (!image || image.isEmpty()) return "";
  const jpeg = image.toJPEG(THUMBNAIL_JPEG_QUALITY);
  return jpeg.length > 0 ? `data:image/jpeg;base64,${jpeg.toString("base64")}` : image.toDataURL();
}

function toWindowSource({ id, name, thumbnail, appIcon }: DesktopCapturerSource): ScreenSource {
  return {
    id,
    name,
    kind: "window",
    thumbnailDataURL: toThumbnailDataURL(thumbnail),
    // Null despite its type, unless icons were asked for and the window has one.
    ...((appIcon as NativeImage | null)?.isEmpty() === false && { appIconDataURL: appIcon.toDataURL() }),
  };
}

function describeScreens(sources: readonly DesktopCapturerSource[]): ScreenSource[] {
  const displays = buildDisplayInfoLookup();
  return sources.map((source) => {
    const displayId = resolveDisplayIdForSource(source);
    const display = displayId === null ? undefined : displays.get(displayId);
    return {
      id: source.id,
      name: display?.label ?? source.name,
      kind: "screen",
      thumbnailDataURL: toThumbnailDataURL(source.thumbnail),
      ...(display && { display }),
    };
  });
}

/** Sorts by name, after the primary display. */
function sortSources(sources: readonly ScreenSource[]): ScreenSource[] {
  // Created here and not with the module: the first collator takes 10 ms, which every start would pay.
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  const isPrimary = ({ display }: ScreenSource) => Number(display?.isPrimary ?? false);
  return sources.toSorted(
    (left, right) => isPrimary(right) - isPrimary(left) || compare(left.name, right.name),
  );
}

/**
 * Lists what can be captured. The source picker asks every few seconds, so previews are made only when there
 * is a new source.
 */
export class CaptureSources {
  /** The OS may fail or hang if it is asked twice at once. */
  readonly #enumerateInTurn = createConcurrencyLimiter(1);
  readonly #running = new Map<string, Promise<ScreenSourceList>>();
  /** Replaced for each picker, so that a listing for the last one cannot pass for one of the new picker's. */
  #previewedIds = new Map<SourceKind, ReadonlySet<string>>();

  /** Finds everything that can be captured now, without previews. On Wayland, opens the system's own picker. */
  async findAll(): Promise<DesktopCapturerSource[]> {
    const lastListing = this.#enumerateInTurn(async () => {});
    await withPromiseTimeout(lastListing, LISTING_GRACE_MS, "A source listing hangs").catch(() => {});
    return desktopCapturer.getSources({ types: ["screen", "window"], thumbnailSize: NO_THUMBNAIL });
  }

  /** Call when a new picker opens, which has no previews yet. */
  resetScreenShareThumbnailCadence(): void {
    this.#previewedIds = new Map();
  }

  /** Sources whose preview was sent before may come without one. */
  async listSourcesWithPreviews(kind: SourceKind): Promise<ScreenSourceList> {
    const previewed = this.#previewedIds;
    const previewedIds = previewed.get(kind);
    let list = previewedIds && (await this.#listSourcesSingleFlight(kind, false));
    if (!list?.sources.every(({ id }) => previewedIds?.has(id)))
      list = await this.#listSourcesSingleFlight(kind, true);
    // The picker forgets the preview of a source that is gone, and needs it again if the source returns.
    previewed.set(kind, new Set(list.sources.map(({ id }) => id)));
    return list;
  }

  /** Concurrent callers share one enumeration, but each waits only for its own time. */
  #listSourcesSingleFlight(kind: SourceKind, hasPreviews: boolean): Promise<ScreenSourceList> {
    const key = `${kind}:${hasPreviews}`;
    const list =
      this.#running.get(key) ??
      this.#buildSourceList(kind, hasPreviews).finally(() => this.#running.delete(key));
    this.#running.set(key, list);
    const message = `${kind === "screen" ? "Screen" : "Window"} enumeration timed out`;
    return withPromiseTimeout(list, SOURCE_ENUMERATION_TIMEOUT_MS, message);
  }

  async #buildSourceList(kind: SourceKind, hasPreviews: boolean): Promise<ScreenSourceList> {
    const options = {
      types: [kind],
      thumbnailSize: hasPreviews ? DEFAULT_THUMBNAIL : NO_THUMBNAIL,
      fetchWindowIcons: hasPreviews && kind === "window",
    };
    const found = await this.#enumerateInTurn(() => desktopCapturer.getSources(options)).catch((error) => {
      // Without the permission, macOS fails instead of listing nothing.
      if (!getScreenRecordingStatus()) return [];
      throw error;
    });
    const sources = kind === "screen" ? describeScreens(found) : found.map(toWindowSource);
    const isMacLocked = process.platform === "darwin" && (await isSessionLocked());
    const reasonForNone = isMacLocked ? "session-locked" : "unavailable";
    return {
      sources: sortSources(sources),
      hasScreenAccess: getScreenRecordingStatus(),
      supportsSystemAudio: supportsScreenShareSystemAudio(process.platform, process.getSystemVersion()),
      screenAvailability: kind === "screen" && sources.length > 0 ? "available" : reasonForNone,
    };
  }
}
