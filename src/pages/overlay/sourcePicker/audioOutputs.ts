import { useEffect, useState } from "react";

/** False if there is nothing that could play sound. Only Windows then fails to capture system audio. */
export function useAudioOutputAvailability(): boolean {
  const [isAvailable, setAvailable] = useState(true);
  useEffect(() => {
    if (desktopProcess.platform !== "win32") return undefined;
    const { mediaDevices } = navigator;
    let latest = 0;
    const check = async () => {
      latest += 1;
      const current = latest;
      const devices = await mediaDevices.enumerateDevices().catch(() => undefined);
      if (current === latest) setAvailable(devices?.some(({ kind }) => kind === "audiooutput") ?? true);
    };
    void check();
    mediaDevices.addEventListener("devicechange", check);
    return () => {
      latest += 1;
      mediaDevices.removeEventListener("devicechange", check);
    };
  }, []);
  return isAvailable;
}
