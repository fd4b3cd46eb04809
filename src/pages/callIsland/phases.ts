const GROW_MS = 700;
const HIDE_MS = 400;
const END_MS = 2500;

/**
 * Animates the island's appearance out of the notch and its return. `data-phase` selects the animation, and
 * `data-idle` pauses everything while the island is hidden.
 */
export class Phases {
  readonly #island: HTMLElement;
  #isShown = false;
  #leaving: "hide" | "end" | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(island: HTMLElement) {
    this.#island = island;
  }

  get isEnding(): boolean {
    return this.#leaving === "end";
  }

  appear(): void {
    delete this.#island.dataset.idle;
    if (this.isEnding || (this.#isShown && !this.#leaving)) return;
    this.#leaving = undefined;
    this.#isShown = true;
    this.#enter("enter");
    // The browser must have drawn the small shape, or there is nothing to animate from.
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        if (this.#island.dataset.phase === "enter") this.#enter("grow", GROW_MS, () => this.#enter("idle"));
      }),
    );
  }

  hide(onHidden: () => void): void {
    this.#leaving = "hide";
    this.#enter("leave", HIDE_MS, () => {
      this.#leaving = undefined;
      this.#isShown = false;
      this.#island.dataset.idle = "";
      this.#enter("enter");
      onHidden();
    });
  }

  /** Leaves until the main process hides the island, or until it turns out that the call goes on. */
  end(): void {
    this.#leaving = "end";
    this.#enter("leave", END_MS, () => {
      this.#leaving = undefined;
      this.#enter("idle");
    });
  }

  #enter(phase: "enter" | "grow" | "idle" | "leave", duration?: number, onEnd?: () => void): void {
    clearTimeout(this.#timer);
    this.#island.dataset.phase = phase;
    if (onEnd) this.#timer = setTimeout(onEnd, duration);
  }
}
