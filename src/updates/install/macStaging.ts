import { autoUpdater } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";

export const MAC_NATIVE_UPDATE_STAGING_TIMEOUT_MS = 10 * MS_PER_MINUTE;

/**
 * On macOS the client only downloads the archive and serves it to Electron's own updater, which checks the
 * code signature and unpacks it. The update cannot be installed until that has succeeded.
 */
export async function waitForMacNativeStaging(signal: AbortSignal): Promise<void> {
  if (process.platform !== "darwin") return;
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const nativeUpdater = listenTo(autoUpdater);
  nativeUpdater.once("update-downloaded", () => resolve());
  nativeUpdater.once("error", (cause: unknown) =>
    reject(cause instanceof Error ? cause : new Error("Native macOS update staging failed", { cause })),
  );
  const timer = setTimeout(
    () => reject(new Error("Native macOS update staging timed out")),
    MAC_NATIVE_UPDATE_STAGING_TIMEOUT_MS,
  ).unref();
  const cancel = () => reject(new Error("Native macOS staging wait cancelled"));
  signal.addEventListener("abort", cancel);
  try {
    await Promise.all([promise, Promise.try(() => autoUpdater.checkForUpdates())]);
  } finally {
    nativeUpdater.stop();
    clearTimeout(timer);
    signal.removeEventListener("abort", cancel);
  }
}
