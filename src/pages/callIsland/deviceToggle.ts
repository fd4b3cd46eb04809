const UNCONFIRMED_LIFETIME_MS = 1500;
const MAX_LIFETIME_MS = 8000;
const RENDER_DELAY_MS = 20;

export interface ReportedDevice {
  readonly isOff: boolean;
  readonly isDisabled: boolean;
  /** The hosted application is about to switch the device. */
  readonly isPending: boolean;
}

/**
 * Shows a microphone or camera as the user has just switched it, until the hosted application confirms that or
 * has had enough time to.
 */
export class DeviceToggle {
  readonly #render: () => void;
  #wanted: { readonly isOff: boolean; readonly since: number } | undefined;
  #timers: ReturnType<typeof setTimeout>[] = [];

  /** `render` is called when the toggle may have expired. */
  constructor(render: () => void) {
    this.#render = render;
  }

  /** Returns whether to show the device as off. */
  resolve({ isOff, isDisabled, isPending }: ReportedDevice): boolean {
    if (!this.#wanted) return isOff;
    const age = Date.now() - this.#wanted.since;
    const isExpired = age >= MAX_LIFETIME_MS || (!isPending && age >= UNCONFIRMED_LIFETIME_MS);
    if (isDisabled || isExpired || isOff === this.#wanted.isOff) this.reset();
    return this.#wanted?.isOff ?? isOff;
  }

  toggle(reported: ReportedDevice): void {
    const isOff = !this.resolve(reported);
    this.reset();
    this.#wanted = { isOff, since: Date.now() };
    this.#timers = [UNCONFIRMED_LIFETIME_MS, MAX_LIFETIME_MS].map((lifetime) =>
      setTimeout(this.#render, lifetime + RENDER_DELAY_MS),
    );
  }

  reset(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#wanted = undefined;
  }
}
