import type { CallIslandCommand } from "../../calls/island/islandProtocol.shared.ts";
import { DeviceToggle, type ReportedDevice } from "./deviceToggle.ts";
import { drawCrossedOut, drawIcon, type IconName } from "./icons.ts";

interface DeviceButtonOptions {
  readonly icon: IconName;
  readonly label: string;
  readonly turnOff: string;
  readonly turnOn: string;
  readonly command: CallIslandCommand;
  /** Returns undefined until there is a call. */
  read(): ReportedDevice | undefined;
  /** Called when the button may have to be drawn again. */
  render(): void;
}

/** The button for the microphone or the camera. */
export class DeviceButton {
  readonly #button: HTMLButtonElement;
  readonly #options: DeviceButtonOptions;
  readonly #toggle: DeviceToggle;

  constructor(button: HTMLButtonElement, options: DeviceButtonOptions) {
    this.#button = button;
    this.#options = options;
    this.#toggle = new DeviceToggle(options.render);
    button.ariaLabel = options.label;
    button.append(drawIcon(options.icon), drawCrossedOut(options.icon));
    button.addEventListener("click", () => {
      const device = options.read();
      if (!device || device.isDisabled) return;
      this.#toggle.toggle(device);
      options.render();
      callIsland.command(options.command);
    });
  }

  /** Returns whether the device is shown as off. */
  render(device: ReportedDevice): boolean {
    const { turnOff, turnOn } = this.#options;
    const isOff = this.#toggle.resolve(device);
    this.#button.disabled = device.isDisabled;
    this.#button.ariaPressed = String(!isOff);
    this.#button.toggleAttribute("data-off", isOff);
    this.#button.title = isOff ? turnOn : turnOff;
    return isOff;
  }

  /** Forgets what the user wanted, because that was for another call. */
  reset(): void {
    this.#toggle.reset();
  }
}
