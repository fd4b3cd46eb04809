/* What the main process and the card page exchange. */

export const STATE_CHANNEL = "native-card/state";

/** Clicks that the page reports. The close button sends "dismiss". */
export const NATIVE_CARD_ACTIONS = ["primary", "secondary", "dismiss"] as const;
export type NativeCardAction = (typeof NATIVE_CARD_ACTIONS)[number];

export interface NativeCardContent {
  /** Only "call" cards look different. */
  readonly kind: "call" | "info" | "meeting";
  readonly title: string;
  readonly subtitle: string;
  readonly shortcutHint?: string | undefined;
  /** Shown in the avatar. If undefined, the avatar shows Zorbel's logo. */
  readonly initials?: string | undefined;
  readonly primaryLabel: string;
  readonly secondaryLabel?: string | undefined;
  /** When the card dismisses itself, in epoch milliseconds. Undefined or 0 means never. */
  readonly expiresAt?: number | undefined;
}

export interface NativeCardView extends NativeCardContent {
  readonly id: string;
  readonly hasMenu: boolean;
  /** Accessible names of the close and the menu button. */
  readonly dismissLabel: string;
  readonly menuLabel: string;
  readonly createdAt: number;
}

export interface NativeCardState {
  /** Oldest first. */
  readonly cards: readonly NativeCardView[];
  readonly theme: "dark" | "light";
  readonly lang: string;
  readonly dir: "ltr" | "rtl";
}

/** The page's global `nativeCard`. */
export interface NativeCardApi {
  ready(): void;
  action(cardId: string, action: NativeCardAction): void;
  /** `point` is where the menu opens, in the page's coordinates. */
  openMenu(cardId: string, point: { readonly x: number; readonly y: number }): void;
  /** Reports the height of the card stack. */
  resize(height: number): void;
  onState(callback: (state: NativeCardState) => void): () => void;
}
