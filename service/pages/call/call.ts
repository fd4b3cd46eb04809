import { element } from "../element.ts";
import { closeCallWindow, onTabLeft, popOut } from "./callWindow.ts";
import { showCameraPicture } from "./cameraPicture.ts";

/** The user's part in a meeting, from joining to leaving. */
export interface Call {
  /** Returns the call's picture, or the note that it is in its own window. Always the same element. */
  show(): HTMLElement;
  popOut(): Promise<void>;
  end(): void;
}

export function startCall(colleague: string, leave: () => void): Call {
  const picture = showCameraPicture();
  const toggle = (on: string, off: string) => {
    const button = element("button", { "aria-pressed": "false", onclick: change }, on);
    function change(): void {
      const isOff = button.ariaPressed !== "true";
      button.ariaPressed = String(isOff);
      button.textContent = isOff ? off : on;
    }
    return button;
  };
  const view = element(
    "section",
    { class: "call" },
    picture.video,
    element(
      "footer",
      {},
      element("b", {}, colleague),
      toggle("Mute", "Unmute"),
      toggle("Stop video", "Start video"),
      element("button", { class: "danger", onclick: leave }, "Leave"),
    ),
  );
  const place = element("div", { class: "call-place" }, view);
  // A video pauses when it leaves the document, as it does while another view is shown.
  const play = () => void picture.video.play().catch(() => {});
  const openWindow = () => popOut(view, place).then(play);
  // Refused if the desktop application is showing a dialog.
  const stopFollowing = onTabLeft(() => void openWindow().catch(() => {}));
  return {
    show() {
      queueMicrotask(play);
      return place;
    },
    popOut: openWindow,
    end() {
      stopFollowing();
      picture.stop();
      closeCallWindow();
    },
  };
}
