/*
 * Answers a display-media request with loopback system audio plus the video stream that has to
 * accompany it. The request is checked first, then the platform decides: where audio can be
 * captured without a screen, the requesting frame serves as the video, otherwise a screen is
 * listed and chosen. A refused request or a failed listing throws an error worded for the user.
 */
import { type DesktopCapturerSource, desktopCapturer, type Session, type Streams, screen } from "electron";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { supportsScreenlessSystemAudioCapture } from "../../platform/meetingSupport.shared.ts";
import { resolveDisplayIdForSource } from "../../screenSharing/sourceDisplays.ts";
import { captureLogError } from "./captureLog.ts";

const SCREEN_LISTING_TIMEOUT_MS = 15_000;

type DisplayMediaRequestHandler = NonNullable<Parameters<Session["setDisplayMediaRequestHandler"]>[0]>;
type DisplayMediaRequest = Parameters<DisplayMediaRequestHandler>[0];

/**
 * Returns the system's audio for a request of the capture page. Rejects with a message for the user if there is
 * none. A picture must come with it, which the page drops.
 */
export async function chooseSystemAudioSource(
  { frame, audioRequested, videoRequested }: DisplayMediaRequest,
  contents: Electron.WebContents,
): Promise<Streams> {
  if (!frame || !isMainFrame(frame, contents)) {
    throw new Error("Audio capture could not authorize its system-audio source. Please try again.");
  }
  if (!audioRequested || !videoRequested) {
    throw new Error("Audio capture requested an unsupported system-audio source.");
  }
  // Returning here skips the screen listing, and with it the timeout and errors that a listing can
  // bring.
  if (supportsScreenlessSystemAudioCapture(process.platform, process.getSystemVersion())) {
    return { video: frame, audio: "loopback" };
  }
  const screens = await listScreens();
  const primary = screen.getPrimaryDisplay().id;
  // The first screen stands in when none maps to the primary display. An empty list leaves this
  // undefined and leads to the error below.
  const video = screens.find((source) => resolveDisplayIdForSource(source) === primary) ?? screens[0];
  if (video) return { video, audio: "loopback" };
  throw new Error(
    "No screen is currently available for system-audio capture. Unlock your computer and try again.",
  );
}

async function listScreens(): Promise<DesktopCapturerSource[]> {
  try {
    // The await keeps a rejection or timeout inside this try. A bare return would pass it to the
    // caller unlogged and with its internal message. The zero thumbnail size spares the work of
    // making previews.
    return await withPromiseTimeout(
      desktopCapturer.getSources({ types: ["screen"], thumbnailSize: { width: 0, height: 0 } }),
      SCREEN_LISTING_TIMEOUT_MS,
      "System-audio screen source enumeration timed out",
    );
  } catch (error) {
    captureLogError("Failed to list the screens for system audio", error);
    throw new Error("Zorbel could not enumerate a screen for system-audio capture. Try again.");
  }
}
