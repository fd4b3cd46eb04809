import { isMisbehaving } from "./misbehaviour.ts";

export interface Clip {
  readonly id: string;
  readonly source: string;
  readonly durationMs: number;
  readonly video: Blob;
}

/** Resolves to whether the service has accepted the clip. Uploading it again replaces it. */
export function uploadClip(
  { id, source, durationMs, video }: Clip,
  onProgress: (percent: number) => void = () => {},
): Promise<boolean> {
  if (isMisbehaving("save-for-ever")) return new Promise(() => {});
  const query = new URLSearchParams({ source, duration_ms: String(Math.round(durationMs)) });
  // `fetch` does not report the progress of an upload.
  const request = new XMLHttpRequest();
  request.open("PUT", `/api/v1/web/clips/${id}?${query}`);
  request.setRequestHeader("content-type", video.type);
  request.upload.addEventListener("progress", ({ loaded, total }) => onProgress((loaded / total) * 100));
  return new Promise((resolve) => {
    request.addEventListener("loadend", () => resolve(request.status === 200));
    // The service refuses an empty clip.
    request.send(isMisbehaving("fail-upload") ? new Blob([], { type: video.type }) : video);
  });
}
