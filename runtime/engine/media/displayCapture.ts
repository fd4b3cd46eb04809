/*
 * Answers a page's request to capture a display and draws the pictures of the chosen source.
 * `requestDisplayMedia` turns the handler's choice into a source string, and `drawSource` later
 * turns that string back into a picture. A string with the frame prefix leads to a page of the
 * engine; any other id is left to the application's hook.
 */
import type { WebFrameMain as ElectronWebFrameMain, Streams } from "electron";
import { getApplication } from "../applicationHooks.ts";
import type {
  CaptureAnswer,
  DisplayMediaRequest,
  SourceLayer,
  SourcePicture,
} from "../inPage/worldSettings.ts";
import type { Page } from "../pages/chromiumPage.ts";
import { WebFrameMain } from "../pages/webFrameMain.ts";
import { isSystemAudioSilent } from "./audioDevices.ts";

const NOT_PERMITTED = { error: "NotAllowedError", message: "Permission denied" };
/** The display-media handler gave no source. */
const REFUSED = { error: "AbortError", message: "Error starting capture" };

/** Asks the session's display-media handler, once the "display-capture" permission has been granted. */
export async function requestDisplayMedia(
  page: Page,
  frame: WebFrameMain,
  { audio, userGesture }: DisplayMediaRequest,
): Promise<CaptureAnswer> {
  const mediaTypes = audio ? (["audio", "video"] as const) : (["video"] as const);
  // The permission comes before the look at the handler, so a denied page gets "NotAllowedError"
  // even where no handler is set.
  if (!(await page.permissions.request(frame, "display-capture", { mediaTypes }))) return NOT_PERMITTED;
  const handler = page.session.permissions.displayMedia;
  if (!handler) return { error: "NotSupportedError", message: "Not supported" };
  return new Promise((resolve) => {
    // The page's request stays pending until the handler calls this. Only the first call counts,
    // as a promise settles once.
    const answer = (streams: Streams | null | undefined) => {
      // Streams without a video, such as `{}`, refuse the page and also throw into the handler.
      // Resolving has to come first, or the throw would leave the page waiting.
      if (streams && !streams.video) {
        resolve(REFUSED);
        throw new TypeError("Video was requested, but no video stream was provided");
      }
      if (!streams) return resolve(REFUSED);
      // Audio needs both sides: the page must have asked for it and the handler must have given
      // it. Silence is read at this moment, so a later change does not reach this capture.
      resolve({
        source: identify(streams.video!),
        hasAudio: audio && streams.audio !== undefined,
        isSilent: isSystemAudioSilent(),
      });
    };
    const details = { audioRequested: audio, videoRequested: true, userGesture };
    handler({ frame: frame as never, securityOrigin: `${frame.origin}/`, ...details }, answer);
  });
}

const FRAME_SOURCE = "web-contents-media-stream:";

function identify(video: NonNullable<Streams["video"]>): string {
  // A source has an `id`; a frame is named by its process and token instead, so process 7 with
  // token "ab" ends in "7:ab", which `drawSource` splits at the colon.
  if ("id" in video) return video.id;
  const { processId, frameToken } = video as ElectronWebFrameMain;
  return `${FRAME_SOURCE}${processId}:${frameToken}`;
}

/** Resolves to null if the source no longer exists. */
export async function drawSource(source: string): Promise<SourcePicture | null> {
  if (!source.startsWith(FRAME_SOURCE)) return getApplication().drawCaptureSource(source);
  const [processId, frameToken] = source.slice(FRAME_SOURCE.length).split(":");
  // The frame is looked up anew at each call, so one that has gone meanwhile yields null.
  const frame = WebFrameMain.fromFrameToken(Number(processId), frameToken!);
  const page = frame && WebFrameMain.documentOf(frame)?.page;
  if (!page) return null;
  const { width, height } = page.host.getScreenBounds();
  return { width, height, layers: [{ x: 0, y: 0, width, height, ...(await drawPage(page)) }] };
}

/** A page that has not loaded anything yet is left blank. */
export async function drawPage(page: Page): Promise<Pick<SourceLayer, "picture">> {
  // Without a `picture`, the layer still has its place and size.
  if (page.navigation.url === "") return {};
  // The layers beneath a transparent page are drawn separately.
  const color = { r: 0, g: 0, b: 0, a: 0 };
  page.devtools.sendAndForget("Emulation.setDefaultBackgroundColorOverride", { color });
  return { picture: (await page.picture()).toString("base64") };
}
