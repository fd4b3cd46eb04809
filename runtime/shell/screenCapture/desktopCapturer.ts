import type { DesktopCapturer, DesktopCapturerSource, Size } from "electron";
import type { SourcePicture } from "../../engine/inPage/worldSettings.ts";
import { openMessageBox } from "../dialogs/messageBoxRegistry.ts";
import { nativeImage, toNativeImage } from "../images/nativeImage.ts";
import { isScreenCaptureAllowed } from "../system/systemPreferences.ts";
import { type CaptureSource, drawCaptureSource, listCaptureSources } from "./captureSources.ts";
import { drawThumbnail } from "./drawThumbnail.ts";

const DEFAULT_THUMBNAIL_SIZE = { width: 150, height: 150 };

/** Sources that the user has picked in the desktop portal, by the id that the application got for each. */
const portalSources = new Map<string, string>();

/** WebRTC looks at the session, not at the application's own windows, which can use X11 on Wayland. */
function usesPortal(): boolean {
  const { XDG_SESSION_TYPE = "", WAYLAND_DISPLAY } = process.env;
  return (
    process.platform === "linux" && XDG_SESSION_TYPE.startsWith("wayland") && WAYLAND_DISPLAY !== undefined
  );
}

/** Wayland shows its own picker, a message box here, and only reports that something was picked. */
async function pickInPortal(): Promise<DesktopCapturerSource[]> {
  const sources = listCaptureSources(["screen", "window"]);
  const { response } = await openMessageBox({
    title: "Desktop Portal",
    message: "Share your screen with Zorbel?",
    buttons: [...sources.map(({ name }) => name), "Cancel"],
    cancelId: sources.length,
  });
  const picked = sources[response];
  if (!picked) return [];
  const id = `screen:${portalSources.size + 1}:0`;
  portalSources.set(id, picked.id);
  return [{ id, name: "", display_id: "", thumbnail: nativeImage.createEmpty(), appIcon: null as never }];
}

async function describeSource(source: CaptureSource, size: Size, withIcon: boolean) {
  const hasThumbnail = size.width > 0 && size.height > 0;
  return {
    id: source.id,
    name: source.name,
    display_id: source.displayId,
    thumbnail: hasThumbnail
      ? drawThumbnail(await drawCaptureSource(source), size)
      : nativeImage.createEmpty(),
    appIcon: (withIcon && source.icon ? toNativeImage(source.icon) : null) as never,
  };
}

export const desktopCapturer: DesktopCapturer = {
  async getSources({ types, thumbnailSize = DEFAULT_THUMBNAIL_SIZE, fetchWindowIcons = false }) {
    if (usesPortal()) return pickInPortal();
    if (process.platform === "darwin" && !isScreenCaptureAllowed()) throw new Error("Failed to get sources.");
    const sources = listCaptureSources(types as ("screen" | "window")[]);
    return Promise.all(sources.map((source) => describeSource(source, thumbnailSize, fetchWindowIcons)));
  },
};

/** Resolves to null if the source no longer exists. */
export async function drawSourceById(id: string): Promise<SourcePicture | null> {
  const realId = portalSources.get(id) ?? id;
  const source = listCaptureSources(["screen", "window"]).find((source) => source.id === realId);
  return source ? drawCaptureSource(source) : null;
}
