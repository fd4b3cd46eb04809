import { app, Notification } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import {
  actOnNativeCard,
  type NativeCardHandle,
  type NativeCardSpec,
  showNativeCard,
} from "../../notifications/cards/nativeCards.ts";
import { getBannerBody, getPersistence } from "../../notifications/presentation/nativeOptions.ts";

/**
 * Shows the card of an incoming call. On Wayland, a window cannot raise itself, so the card may open behind other
 * windows. A notification then shows the call too, until the card goes.
 */
export function showCallCard(spec: NativeCardSpec): NativeCardHandle {
  if (!isOnWayland() || !Notification.isSupported()) return showNativeCard(spec);
  const notification = new Notification({
    title: spec.title,
    body: getBannerBody({ subtitle: spec.subtitle, body: t("nativeCard.call.clickHint") }),
    silent: true,
    ...getPersistence(true),
  });
  const card = showNativeCard({
    ...spec,
    onAction(outcome) {
      notification.close();
      spec.onAction(outcome);
    },
  });
  notification.on("click", () => actOnNativeCard(card.id, "primary"));
  if (card.isOpen) notification.show();
  return {
    id: card.id,
    get isOpen() {
      return card.isOpen;
    },
    close() {
      notification.close();
      card.close();
    },
  };
}

/** True if Electron has chosen Wayland for its windows, and not X11. */
function isOnWayland(): boolean {
  const ozonePlatform = app.commandLine.getSwitchValue("ozone-platform") || process.env.XDG_SESSION_TYPE;
  return process.platform === "linux" && ozonePlatform === "wayland";
}
