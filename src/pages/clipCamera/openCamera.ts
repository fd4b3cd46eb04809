/**
 * Opens a camera by its label, which takes two steps because browsers can withhold labels: look
 * the label up, and if that fails, open the default camera and look again. Labels are compared
 * without surrounding spaces, so the caller passes a trimmed one.
 */
async function findCamera(label: string): Promise<MediaDeviceInfo | undefined> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.find((device) => device.kind === "videoinput" && device.label.trim() === label);
}

/**
 * `exact` makes the request fail if that camera is gone, instead of falling back to another. The
 * size is only a preference.
 */
function requestCamera(deviceId: string | undefined): Promise<MediaStream> {
  return navigator.mediaDevices.getUserMedia({
    audio: false,
    video: {
      facingMode: "user",
      width: { ideal: 1280 },
      height: { ideal: 720 },
      ...(deviceId !== undefined && { deviceId: { exact: deviceId } }),
    },
  });
}

export function stopCamera(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

/** Opens the camera with this label, or the default one if the label is empty. */
export async function openCamera(label: string, onOpened: () => void): Promise<MediaStream> {
  const known = label ? await findCamera(label) : undefined;
  const stream = await requestCamera(known?.deviceId);
  onOpened();
  if (!label || known) return stream;
  try {
    // Labels can be hidden until a camera has been opened.
    const camera = await findCamera(label);
    if (!camera) throw new Error("The selected camera is unavailable for the preview");
    if (stream.getVideoTracks()[0]?.getSettings().deviceId === camera.deviceId) return stream;
    stopCamera(stream);
    return await requestCamera(camera.deviceId);
  } catch (error) {
    // Releases the default camera if the label is still unknown. Stopping tracks a second time has
    // no effect.
    stopCamera(stream);
    throw error;
  }
}
