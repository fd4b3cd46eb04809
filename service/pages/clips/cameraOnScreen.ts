import { element } from "../element.ts";

/** Drawing more than this can keep a slow computer from doing anything else. */
const FRAMES_PER_SECOND = 15;
const MAX_WIDTH = 1280;
/** The diameter of the desktop application's camera bubble. */
const BUBBLE_SIZE = 188;

interface Position {
  readonly x: number;
  readonly y: number;
}

async function play(stream: MediaStream): Promise<HTMLVideoElement> {
  const video = element("video");
  video.muted = true;
  video.srcObject = stream;
  await video.play();
  return video;
}

/** Draws the camera in a circle onto the picture of a screen, mirrored as users know themselves. */
export async function drawCameraOnto(screen: MediaStream, camera: MediaStream, start: Position) {
  const [screenVideo, cameraVideo] = await Promise.all([play(screen), play(camera)]);
  const canvas = element("canvas");
  const context = canvas.getContext("2d")!;
  let position = start;

  function draw(): void {
    const { videoWidth, videoHeight } = screenVideo;
    const width = Math.min(videoWidth, MAX_WIDTH);
    const height = Math.round((videoHeight * width) / videoWidth);
    // A shared window can change its size. Assigning a size clears the canvas.
    if (canvas.width !== width) canvas.width = width;
    if (canvas.height !== height) canvas.height = height;
    context.drawImage(screenVideo, 0, 0, width, height);

    const radius = (BUBBLE_SIZE / 2 / window.screen.height) * height;
    const scale = (radius * 2) / Math.min(cameraVideo.videoWidth, cameraVideo.videoHeight);
    const cameraSize = [cameraVideo.videoWidth * scale, cameraVideo.videoHeight * scale] as const;
    context.save();
    context.translate(position.x * width, position.y * height);
    context.scale(-1, 1);
    context.beginPath();
    context.arc(0, 0, radius, 0, 2 * Math.PI);
    context.clip();
    context.drawImage(cameraVideo, -cameraSize[0] / 2, -cameraSize[1] / 2, ...cameraSize);
    context.restore();
  }

  draw();
  // Animation frames would stop when the user leaves the tab.
  const timer = setInterval(draw, 1000 / FRAMES_PER_SECOND);
  const [track] = canvas.captureStream(FRAMES_PER_SECOND).getVideoTracks();
  return {
    track: track!,
    moveCamera(next: Position): void {
      position = next;
    },
    end(): void {
      clearInterval(timer);
      track!.stop();
    },
  };
}
