/*
 * Two minutes after scheduling, asks a Windows user who runs the x64 build under ARM64 translation
 * whether to download the arm64 build. While a prompt would be disruptive, the timer callback arms
 * itself again. Once the user has answered, a stored flag ends later attempts early.
 */
import { app } from "electron";
import { BackgroundTimer } from "../lang/backgroundTimer.ts";
import { MS_PER_MINUTE } from "../lang/time.shared.ts";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { askToDownloadArm64Build } from "../rootWindow/messageBoxes.ts";
import { openExternal } from "../state/settings/externalProtocols.ts";
import {
  hasArm64BuildOfferShownAtom,
  setHasArm64BuildOfferShown,
} from "../state/settings/updateSettings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { DISRUPTIVE_UPDATE_PROMPT_RETRY_MS, isDisruptiveUpdatePromptSafe } from "./promptGate.ts";
import { WINDOWS_ARM64_DOWNLOAD_URL } from "./updateBuildSettings.ts";

const logger = createLogger("updates");

const ARM64_BUILD_OFFER_DELAY_MS = 2 * MS_PER_MINUTE;

/** Offers the native build, once, to a user who runs the x64 build in emulation on Windows. */
export function scheduleArm64BuildOffer(stopped: AbortSignal): void {
  if (process.platform !== "win32" || !app.runningUnderARM64Translation) return;
  if (desktopStore.get(hasArm64BuildOfferShownAtom)) return;
  const timer = new BackgroundTimer(stopped);
  timer.arm(ARM64_BUILD_OFFER_DELAY_MS, function offerWhenSafe() {
    if (!isDisruptiveUpdatePromptSafe()) timer.arm(DISRUPTIVE_UPDATE_PROMPT_RETRY_MS, offerWhenSafe);
    else offerArm64BuildOnce().catch((error) => logger.warn("Could not offer the arm64 build", error));
  });
}

async function offerArm64BuildOnce(): Promise<void> {
  // Checked again because the delay and any retries lie between scheduling and this call.
  if (isTerminalActionActive() || desktopStore.get(hasArm64BuildOfferShownAtom)) return;
  const wantsDownload = await askToDownloadArm64Build();
  // Null is neither yes nor no, so the flag stays unset and the offer can return.
  if (wantsDownload === null) return;
  // Stored before the download is opened, so neither a refusal nor a failure to open it repeats
  // the offer.
  setHasArm64BuildOfferShown(true);
  if (!wantsDownload) return;
  await openExternal(WINDOWS_ARM64_DOWNLOAD_URL).catch((error) =>
    logger.warn("Could not open the arm64 download", error),
  );
}
