import assert from "node:assert/strict";
import { test } from "node:test";
import { getPosted } from "../../../runtime/shell/notifications/notificationCentre.ts";
import { freshModules } from "../../testing/freshModules.ts";
import { mockProcess } from "../../testing/testProcess.ts";

test("a click on the notification only brings the call forward, and its buttons answer", async (t) => {
  mockProcess(t, { platform: "linux", env: { ...process.env, XDG_SESSION_TYPE: "wayland" } });
  const load = freshModules(import.meta.url, {
    electron: import.meta.resolve("../../testing/testElectron.ts"),
  });
  const { showCallCard } = await load<typeof import("./callNotification.ts")>("./callNotification.ts");
  const { closeAllNativeCards } = await load<typeof import("../../notifications/cards/nativeCards.ts")>(
    "../../notifications/cards/nativeCards.ts",
  );
  t.after(closeAllNativeCards);
  const events: string[] = [];
  const show = () => {
    const card = showCallCard(
      {
        kind: "call",
        title: "Ines Okafor",
        subtitle: "Incoming voice call",
        primaryLabel: "Accept",
        secondaryLabel: "Decline",
        onAction: (outcome) => events.push(outcome),
      },
      () => events.push("forward"),
    );
    const [posted] = getPosted().values();
    return { card, notification: posted!.owner!.deref()! };
  };

  const first = show();
  first.notification.emit("click");
  assert.ok(first.card.isOpen);
  first.notification.emit("action", { actionIndex: 1 });
  assert.equal(getPosted().size, 0);
  show().notification.emit("action", { actionIndex: 0 });
  show().card.close();
  assert.equal(getPosted().size, 0);
  assert.deepEqual(events, ["forward", "secondary", "primary"]);
});
