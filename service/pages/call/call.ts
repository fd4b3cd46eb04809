import { element } from "../element.ts";
import { closeCallWindow, onTabLeft, popOut } from "./callWindow.ts";
import { showCameraPicture } from "./cameraPicture.ts";

/** The user's part in a meeting, from joining to leaving. */
export interface Call {
  /** Shows the call, or says that it is in its own window. Always the same element. */
  readonly place: HTMLElement;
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
  const show = () => popOut(view, place);
  // Refused if the user left without the call being reported to the desktop application yet.
  const stopFollowing = onTabLeft(() => void show().catch(() => {}));
  return {
    place,
    popOut: show,
    end() {
      stopFollowing();
      picture.stop();
      closeCallWindow();
    },
  };
}
