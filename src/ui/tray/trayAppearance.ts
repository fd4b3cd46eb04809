/*
 * Compares what the tray should show with what was last applied and passes on the differences.
 * `refresh` serves outside events as well as its own one-second timer, which runs only while the
 * title contains a ticking clock. The owner must call `dispose` to stop that timer.
 */
import type { Tray } from "electron";
import { MS_PER_SECOND } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { loadIconImage } from "../../rootWindow/attention/iconImages.ts";
import {
  getTrayImagePath,
  getTrayTitle,
  getTrayTooltip,
  isTrayTitleTicking,
  type TrayComputerControl,
} from "./trayState.ts";

const logger = createLogger("ui/trayIcon");

/** Keeps a tray's image, title and tooltip current, handing each to the OS only when it has changed. */
export class TrayAppearance {
  readonly #tray: Tray;
  readonly #control: TrayComputerControl | undefined;
  readonly #applied = { imagePath: "", title: "", tooltip: "" };
  #ticker: NodeJS.Timeout | undefined;

  constructor(tray: Tray, control: TrayComputerControl | undefined) {
    this.#control = control;
    this.#tray = tray;
  }

  /**
   * An arrow function, so that timers and subscriptions can call it without losing `this`.
   */
  readonly refresh = (): void => {
    try {
      this.#setTicking(isTrayTitleTicking());
      this.#setImage(getTrayImagePath());
      const isControlled = this.#control?.isActive() ?? false;
      const title = getTrayTitle(isControlled);
      // `setTitle` exists only on macOS.
      if (process.platform === "darwin" && title !== this.#applied.title) this.#tray.setTitle(title);
      const tooltip = getTrayTooltip(isControlled);
      if (tooltip !== this.#applied.tooltip) this.#tray.setToolTip(tooltip);
      // Reached only if both setters returned, so after a failure the next refresh tries again.
      Object.assign(this.#applied, { title, tooltip });
    } catch (error) {
      logger.warn("Could not update the tray icon", error);
    }
  };

  dispose(): void {
    this.#setTicking(false);
  }

  #setImage(path: string): void {
    if (path === this.#applied.imagePath) return;
    const image = loadIconImage(path);
    // The old image stays, and the path is not remembered, so the next refresh loads it again.
    if (image.isEmpty()) {
      logger.warn("Could not load tray icon", { path });
      return;
    }
    this.#tray.setImage(image);
    this.#applied.imagePath = path;
  }

  #setTicking(isTicking: boolean): void {
    if (isTicking) {
      // `??=` keeps a running timer instead of starting a second one, and `unref` lets the process
      // exit while it runs.
      this.#ticker ??= setInterval(this.refresh, MS_PER_SECOND).unref();
    } else {
      clearInterval(this.#ticker);
      this.#ticker = undefined;
    }
  }
}
