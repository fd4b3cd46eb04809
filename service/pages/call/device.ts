/*
 * Switches a microphone or camera on and off with one button. The stream is the state: the device
 * is on exactly while there is one. A toggle passes through a pending state while permission is
 * asked, and each step updates the button and tells the owner through its callback.
 */
import { element } from "../element.ts";

/** The microphone or camera of a call, with the button that switches it. */
export interface Device {
  readonly button: HTMLElement;
  readonly isOn: boolean;
  readonly isPending: boolean;
  toggle(): Promise<void>;
  stop(): void;
}

export function createDevice(
  kind: "audio" | "video",
  { turnOn, turnOff }: { readonly turnOn: string; readonly turnOff: string },
  onChange: () => void,
): Device {
  let stream: MediaStream | undefined;
  let isPending = false;
  const button = element("button", { onclick: () => void toggle() }, turnOn);

  function change(next: MediaStream | undefined, isWaiting: boolean): void {
    stream = next;
    isPending = isWaiting;
    button.textContent = stream ? turnOff : turnOn;
    onChange();
  }

  // Ends the tracks, which frees the device, but leaves the label and the callback to the caller.
  function stop(): void {
    for (const track of stream?.getTracks() ?? []) track.stop();
    stream = undefined;
  }

  async function toggle(): Promise<void> {
    // A second click while permission is asked would request another stream, and the first would
    // be lost without being stopped.
    if (isPending) return;
    if (stream) {
      stop();
      change(undefined, false);
      return;
    }
    change(undefined, true);
    // Stays off if the desktop application or the user refuses.
    change(await navigator.mediaDevices.getUserMedia({ [kind]: true }).catch(() => undefined), false);
  }

  return {
    button,
    get isOn() {
      return stream !== undefined;
    },
    get isPending() {
      return isPending;
    },
    toggle,
    stop,
  };
}
