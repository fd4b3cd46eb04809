/*
 * Keeps the open cards in a map and shows them in one window that is created on demand. A new card
 * goes into the map first, and the window is then told to update and gets the whole state through
 * a callback, so the map decides what the page shows. Clicks, expiry and window failure come back
 * through `handleAction`, which removes the card and then reports the outcome. After the last card
 * is removed, the window is kept for a while before it is destroyed. All callers share one
 * module-level instance.
 */
import type { MenuItemConstructorOptions } from "electron";
import { getCatalogueLanguage, getWritingDirection, t } from "../../i18n/translate.shared.ts";
import { callAt } from "../../lang/callAt.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getOsChromeScheme } from "../../rootWindow/chrome.ts";
import { CardWindow } from "./cardWindow.ts";
import type {
  NativeCardAction,
  NativeCardContent,
  NativeCardState,
  NativeCardView,
} from "./nativeCardProtocol.shared.ts";

const logger = createLogger("notifications/native-card");

const IDLE_DESTROY_MS = 45_000;

/**
 * "dismiss" is the close button, the card's expiry, or a shutdown. "unavailable" means that the card could not
 * be shown.
 */
export type NativeCardOutcome = NativeCardAction | "unavailable";

export interface NativeCardSpec extends NativeCardContent {
  /** Called at most once, after the card has been removed. */
  readonly onAction: (outcome: NativeCardOutcome) => void;
  /** Adds a menu button to the card. Choosing an item does not close the card. */
  readonly buildMenu?: (() => readonly MenuItemConstructorOptions[]) | undefined;
}

export interface NativeCardHandle {
  readonly id: string;
  /** Removes the card without calling `onAction`. */
  close(): void;
  readonly isOpen: boolean;
}

interface OpenCard {
  readonly view: NativeCardView;
  readonly spec: NativeCardSpec;
  readonly expiryTimer: NodeJS.Timeout | undefined;
}

/** Small cards in one window above all other applications. */
class NativeCards {
  /** Oldest first. */
  readonly #cards = new Map<string, OpenCard>();
  #requestedCards = 0;
  #window: CardWindow | undefined;
  #idleDestroyTimer: NodeJS.Timeout | undefined;

  /** Throws if the window cannot be created. */
  show(spec: NativeCardSpec): NativeCardHandle {
    // The counter never goes down, so a late message for a removed card cannot hit a newer one.
    this.#requestedCards += 1;
    const id = `card-${this.#requestedCards}`;
    if (isTerminalActionActive()) {
      // Deferred so that the caller holds the handle before `onAction` runs.
      queueMicrotask(() => report(spec, "dismiss"));
      return { id, close() {}, isOpen: false };
    }
    // Otherwise the timer that the previous last card started would destroy the window under this
    // card.
    clearTimeout(this.#idleDestroyTimer);
    this.#cards.set(id, { view: createView(id, spec), spec, expiryTimer: this.#armExpiry(id, spec) });
    try {
      this.#window ??= this.#createWindow();
      this.#window.update();
    } catch (error) {
      // Rolls the card back, including its expiry timer, because the caller gets the error instead
      // of a handle. The window stays if other cards still need it.
      this.#forget(id);
      if (this.#cards.size === 0) this.#destroyWindow();
      throw error;
    }
    // Inside the getter below, `this` is the handle, so the map is captured here.
    const cards = this.#cards;
    return {
      id,
      close: () => this.#removeCard(id),
      get isOpen() {
        return cards.has(id);
      },
    };
  }

  /** Does what a click on the card would do. Ignores a card that is no longer open. */
  handleAction(id: string, outcome: NativeCardOutcome): void {
    const card = this.#cards.get(id);
    if (!card) return;
    // Removal comes first, so a second click on the same card finds nothing and reports nothing.
    this.#removeCard(id);
    report(card.spec, outcome);
  }

  /** Closes all cards without calling `onAction`. */
  closeAll(): void {
    for (const id of this.#cards.keys()) this.#forget(id);
    this.#destroyWindow();
  }

  #armExpiry(id: string, { expiresAt }: NativeCardSpec): NodeJS.Timeout | undefined {
    return expiresAt ? callAt(expiresAt, () => this.handleAction(id, "dismiss")) : undefined;
  }

  #forget(id: string): void {
    clearTimeout(this.#cards.get(id)?.expiryTimer);
    this.#cards.delete(id);
  }

  #removeCard(id: string): void {
    if (!this.#cards.has(id)) return;
    this.#forget(id);
    this.#window?.update();
    if (this.#cards.size > 0) return;
    clearTimeout(this.#idleDestroyTimer);
    // Also runs when `#failAll` has already destroyed the window; the timer then finds none and
    // does nothing.
    this.#idleDestroyTimer = setTimeout(() => this.#destroyWindow(), IDLE_DESTROY_MS).unref();
  }

  #createWindow(): CardWindow {
    return new CardWindow({
      readState: () => this.#readState(),
      onAction: (id, action) => this.handleAction(id, action),
      onMenuRequest: (id) => this.#buildMenu(id),
      onFailure: () => this.#failAll(),
    });
  }

  #readState(): NativeCardState {
    return {
      cards: [...this.#cards.values()].map(({ view }) => view),
      theme: getOsChromeScheme(),
      lang: getCatalogueLanguage(),
      dir: getWritingDirection(),
    };
  }

  /**
   * Returns undefined if the card is gone, has no builder or its builder throws. During a
   * shutdown, asking for the menu dismisses the card instead.
   */
  #buildMenu(id: string): readonly MenuItemConstructorOptions[] | undefined {
    const buildMenu = this.#cards.get(id)?.spec.buildMenu;
    if (!buildMenu) return undefined;
    if (isTerminalActionActive()) {
      this.handleAction(id, "dismiss");
      return undefined;
    }
    try {
      return buildMenu();
    } catch (error) {
      logger.warn("Native card menu builder failed", error);
      return undefined;
    }
  }

  #failAll(): void {
    const ids = [...this.#cards.keys()];
    // The ids are copied and the window is dropped before any outcome is reported. A card that an
    // `onAction` shows in response thus gets a new window and is not failed along with the old
    // ones.
    this.#destroyWindow();
    for (const id of ids) this.handleAction(id, "unavailable");
  }

  #destroyWindow(): void {
    clearTimeout(this.#idleDestroyTimer);
    const window = this.#window;
    this.#window = undefined;
    window?.destroy();
  }
}

/**
 * Leaves out the two functions, which cannot be sent to the page; `hasMenu` stands in for the
 * builder.
 */
function createView(id: string, { onAction: _, buildMenu, ...content }: NativeCardSpec): NativeCardView {
  return {
    ...content,
    id,
    hasMenu: buildMenu !== undefined,
    dismissLabel: t("nativeCard.dismiss"),
    menuLabel: t("nativeCard.moreOptions"),
    createdAt: Date.now(),
  };
}

/**
 * A throwing handler is logged here, so that `#failAll` still reaches the remaining cards.
 */
function report({ onAction }: NativeCardSpec, outcome: NativeCardOutcome): void {
  try {
    onAction(outcome);
  } catch (error) {
    logger.warn("Native card action handler failed", error);
  }
}

const nativeCards = new NativeCards();

export const showNativeCard = (spec: NativeCardSpec): NativeCardHandle => nativeCards.show(spec);
export const actOnNativeCard = (id: string, outcome: NativeCardOutcome): void =>
  nativeCards.handleAction(id, outcome);
export const closeAllNativeCards = (): void => nativeCards.closeAll();
