import { element } from "../element.ts";
import { closeCallWindow, onTabLeft, popOut } from "./callWindow.ts";
import { showCameraPicture } from "./cameraPicture.ts";
import { createDevice } from "./device.ts";

/** The user's part in a meeting, from joining to leaving. */
export interface Call {
  /** Returns the call's picture, or the note that it is in its own window. Always the same element. */
  show(): HTMLElement;
  popOut(): Promise<void>;
  end(): void;
}

interface Meeting {
  readonly hash: string;
  readonly title: string;
  /** Whose picture is shown. */
  readonly colleague: string;
  readonly participantCount: number;
}

export function startCall({ hash, title, colleague, participantCount }: Meeting, leave: () => void): Call {
  const joinedAt = Date.now();
  const picture = showCameraPicture();
  const microphone = createDevice("audio", { turnOn: "Unmute", turnOff: "Mute" }, report);
  const camera = createDevice("video", { turnOn: "Start video", turnOff: "Stop video" }, report);

  /** Keeps the desktop application's own call controls up to date. */
  function report(): void {
    window.Zorbel?.setActiveCall({
      meetingHash: hash,
      title,
      joinedAt,
      isMicMuted: !microphone.isOn,
      isMicPending: microphone.isPending,
      isCameraOff: !camera.isOn,
      isCameraPending: camera.isPending,
      isLocalSpeaking: microphone.isOn,
      participantCount,
      activeSpeakers: [{ name: colleague, avatarUrl: null }],
    });
  }

  const view = element(
    "section",
    { class: "call" },
    picture.video,
    element(
      "footer",
      {},
      element("b", {}, colleague),
      microphone.button,
      camera.button,
      element("button", { class: "danger", onclick: leave }, "Leave"),
    ),
  );
  const place = element("div", { class: "call-place" }, view);
  // A video pauses when it leaves the document, as it does while another view is shown.
  const play = () => void picture.video.play().catch(() => {});
  const openWindow = () => popOut(view, place).then(play);
  // Refused if the desktop application is showing a dialog.
  const stopFollowing = onTabLeft(() => void openWindow().catch(() => {}));
  const stopListening = window.Zorbel?.onCallCommand((command) => {
    if (command === "leave") leave();
    else void (command === "toggle-mic" ? microphone : camera).toggle();
  });
  report();

  return {
    show() {
      queueMicrotask(play);
      return place;
    },
    popOut: openWindow,
    end() {
      stopFollowing();
      stopListening?.();
      picture.stop();
      microphone.stop();
      camera.stop();
      closeCallWindow();
      window.Zorbel?.setActiveCall(null);
    },
  };
}
