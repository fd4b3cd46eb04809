import { element } from "../element.ts";

const FRAMES_PER_SECOND = 30;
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
    // A shared window can change its size. Assigning a size clears the canvas.
    if (canvas.width !== videoWidth) canvas.width = videoWidth;
    if (canvas.height !== videoHeight) canvas.height = videoHeight;
    context.drawImage(screenVideo, 0, 0);

    const radius = (BUBBLE_SIZE / 2 / window.screen.height) * videoHeight;
    const scale = (radius * 2) / Math.min(cameraVideo.videoWidth, cameraVideo.videoHeight);
    const [width, height] = [cameraVideo.videoWidth * scale, cameraVideo.videoHeight * scale];
    context.save();
    context.translate(position.x * videoWidth, position.y * videoHeight);
    context.scale(-1, 1);
    context.beginPath();
    context.arc(0, 0, radius, 0, 2 * Math.PI);
    context.clip();
    context.drawImage(cameraVideo, -width / 2, -height / 2, width, height);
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
