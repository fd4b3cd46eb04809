/*
 * Exposes a small API to the card page, turning its calls into reports to the main process and
 * passing pushed state to its callback.
 */
import { contextBridge } from "electron";
import { sendReport, subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import {
  NATIVE_CARD_ACTIONS,
  type NativeCardApi,
  type NativeCardState,
  STATE_CHANNEL,
} from "../../notifications/cards/nativeCardProtocol.shared.ts";

const MAX_HEIGHT = 2000;

const nativeCard: NativeCardApi = {
  ready: () => sendReport("native-card/ready"),
  action(cardId, action) {
    if (typeof cardId === "string" && NATIVE_CARD_ACTIONS.includes(action)) {
      sendReport("native-card/action", cardId, action);
    }
  },
  openMenu(cardId, { x, y }) {
    if (typeof x !== "number" || typeof y !== "number") return;
    sendReport("native-card/open-menu", cardId, { x: Math.round(x), y: Math.round(y) });
  },
  resize(height) {
    // NaN would pass through the clamp below unchanged, so it is dropped here.
    if (!Number.isFinite(height)) return;
    // 120.2 becomes 121, so no fraction is cut off; -5 becomes 0 and 5000 becomes 2000.
    sendReport("native-card/resize", Math.min(Math.max(0, Math.ceil(height)), MAX_HEIGHT));
  },
  onState: (callback) => subscribeToMain(STATE_CHANNEL, (state) => callback(state as NativeCardState)),
};

contextBridge.exposeInMainWorld("nativeCard", nativeCard);
