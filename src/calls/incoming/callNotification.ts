import { Notification } from "electron";
import {
  actOnNativeCard,
  type NativeCardHandle,
  type NativeCardSpec,
  showNativeCard,
} from "../../notifications/cards/nativeCards.ts";
import { getBannerBody, getPersistence } from "../../notifications/presentation/nativeOptions.ts";
import { isOnWayland } from "../../platform/displayServer.ts";

/**
 * Shows the card of an incoming call. On Wayland, a window cannot raise itself, so the card may open behind other
 * windows. A notification then shows the call too, until the card goes. A click on its text only calls
 * `bringForward`. Accepting the call would turn on the microphone, and the user may have meant to click on
 * something that the notification has just covered.
 */
export function showCallCard(spec: NativeCardSpec, bringForward: () => void): NativeCardHandle {
  if (!isOnWayland() || !Notification.isSupported()) return showNativeCard(spec);
  const notification = new Notification({
    title: spec.title,
    body: getBannerBody({ subtitle: spec.subtitle }),
    silent: true,
    actions: [spec.primaryLabel, spec.secondaryLabel].map((text) => ({ type: "button", text })),
    ...getPersistence(true),
  });
  const card = showNativeCard({
    ...spec,
    onAction(outcome) {
      notification.close();
      spec.onAction(outcome);
    },
  });
  notification.on("click", bringForward);
  notification.on("action", ({ actionIndex }) =>
    actOnNativeCard(card.id, actionIndex === 0 ? "primary" : "secondary"),
  );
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
