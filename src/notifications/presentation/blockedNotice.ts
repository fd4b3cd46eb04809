import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { hasNotificationSettingsPane, openNotificationSettings } from "../settingsPane.ts";

const logger = createLogger("notifications");

const BLOCKED_NOTICE_LIFETIME_MS = 30_000;

async function showBlockedCard(): Promise<void> {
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
    },
  });
}

/** Returns a function that tells the user that the OS does not show Zorbel's notifications. It tries only once. */
export function createBlockedNotice(): (error: string) => void {
  let isNoticed = false;
  return (error) => {
    if (isNoticed || !hasNotificationSettingsPane()) return;
    isNoticed = true;
    logger.error("The OS refused to show a Zorbel notification", { platform: process.platform, error });
    showBlockedCard().catch((failure) =>
      logger.error("Failed to show the blocked-notifications card", failure),
    );
  };
}
