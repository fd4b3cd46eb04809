import { globalShortcut } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isOnWayland } from "../../platform/displayServer.ts";

const logger = createLogger("notifications/incoming-call");

const ACCEPT_SHORTCUT = { accelerator: "CommandOrControl+Shift+A", key: "A" };
const DECLINE_SHORTCUT = { accelerator: "CommandOrControl+Shift+D", key: "D" };

export type CallAnswer = "primary" | "secondary";

/** The system-wide shortcuts that answer a call. Another application may already have taken them. */
export class CallShortcuts {
  readonly #answer: (answer: CallAnswer) => void;
  readonly #registeredCallShortcuts = new Set<string>();
  #areCallShortcutsActive = false;

  constructor(answer: (answer: CallAnswer) => void) {
    this.#answer = answer;
  }

  /** Does not retry a refused shortcut until `unregisterCallShortcuts` was called. */
  registerCallShortcuts(): void {
    // On Wayland, `unregister` does nothing, so other applications would not get the keys back.
    if (this.#areCallShortcutsActive || isOnWayland()) return;
    this.#areCallShortcutsActive = true;
    this.#registerOne(ACCEPT_SHORTCUT.accelerator, "primary");
    this.#registerOne(DECLINE_SHORTCUT.accelerator, "secondary");
  }

  unregisterCallShortcuts(): void {
    this.#areCallShortcutsActive = false;
    for (const accelerator of this.#registeredCallShortcuts) {
      try {
        globalShortcut.unregister(accelerator);
      } catch (error) {
        logger.warn("Failed to unregister an incoming-call shortcut", error);
      }
    }
    this.#registeredCallShortcuts.clear();
  }

  /** Returns the line that explains the shortcuts, or undefined unless both are registered. */
  getShortcutHint(acceptLabel: string, declineLabel: string): string | undefined {
    const isComplete = [ACCEPT_SHORTCUT, DECLINE_SHORTCUT].every(({ accelerator }) =>
      this.#registeredCallShortcuts.has(accelerator),
    );
    if (!isComplete) return undefined;
    return t("nativeCard.call.shortcutHint", {
      primaryKeys: formatShortcut(ACCEPT_SHORTCUT),
      primary: acceptLabel,
      secondaryKeys: formatShortcut(DECLINE_SHORTCUT),
      secondary: declineLabel,
    });
  }

  #registerOne(accelerator: string, answer: CallAnswer): void {
    try {
      if (globalShortcut.register(accelerator, () => this.#answer(answer)))
        this.#registeredCallShortcuts.add(accelerator);
    } catch (error) {
      logger.warn("Failed to register an incoming-call shortcut", error);
    }
  }
}

function formatShortcut({ key }: { readonly key: string }): string {
  return process.platform === "darwin" ? `⇧⌘${key}` : `Ctrl+Shift+${key}`;
}
