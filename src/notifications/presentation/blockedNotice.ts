import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { hasNotificationSettingsPane, openNotificationSettings } from "../settingsPane.ts";

const logger = createLogger("notifications");

const BLOCKED_NOTICE_LIFETIME_MS = 30_000;

async function showBlockedCard(onUnavailable: () => void): Promise<void> {
  const { showNativeCard } = await import("../cards/nativeCards.ts");
  showNativeCard({
    kind: "info",
    title: t("notifications.blocked.title"),
    subtitle: t(
      process.platform === "darwin"
        ? "notifications.blocked.subtitleMac"
        : "notifications.blocked.subtitleWindows",
    ),
    primaryLabel: t("notifications.blocked.openSettings"),
    expiresAt: Date.now() + BLOCKED_NOTICE_LIFETIME_MS,
    onAction(outcome) {
      if (outcome === "primary") void openNotificationSettings();
      if (outcome === "unavailable") onUnavailable();
    },
  });
}

/** Returns a function that tells the user, once, that the OS does not show Zorbel's notifications. */
export function createBlockedNotice(): (error: string) => void {
  let isShown = false;
  return (error) => {
    if (isShown || !hasNotificationSettingsPane()) return;
    isShown = true;
    logger.error("The OS refused to show a Zorbel notification", { platform: process.platform, error });
    // The card's window may fail to open, or start too slowly. The next notification tries again.
    const forget = () => {
      isShown = false;
    };
    showBlockedCard(forget).catch((failure) => {
      forget();
      logger.error("Failed to show the blocked-notifications card", failure);
    });
  };
}
