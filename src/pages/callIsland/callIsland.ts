/*
 * Draws the call island from the states it receives and sends the user's clicks back as commands.
 * Each new state replaces `state`, from which `render` redraws everything; the device buttons read
 * the same variable and call `render` when their look may have changed. The listeners and the
 * pointer receiver are set up before the last line reports that the page is ready, so nothing sent
 * in answer to that is missed.
 */
import {
  type ActiveCallState,
  type CallIslandApi,
  type CallIslandState,
  getIslandSize,
  type PointerKind,
} from "../../calls/island/islandProtocol.shared.ts";
import { screenSharing } from "../../i18n/en/screenSharing.shared.ts";
import { formatClockDuration } from "../../lang/clockDuration.shared.ts";
import { find, setText } from "../kit/elements.ts";
import { DeviceButton } from "./deviceButton.ts";
import type { ReportedDevice } from "./deviceToggle.ts";
import { drawCrossedOut, drawIcon } from "./icons.ts";
import { Phases } from "./phases.ts";
import { createPointerReceiver } from "./pointer.ts";
import { createAvatar } from "./speakers.ts";
import "./callIsland.css";

declare global {
  const callIsland: CallIslandApi;

  interface Window {
    __islandPointer(kind: PointerKind, x: number, y: number): void;
  }
}

const texts = screenSharing.callIsland;

const CLOCK_MS = 1000;

const island = document.querySelector<HTMLElement>("#island")!;
const phases = new Phases(island);
/**
 * Undefined until the first state arrives. It is not cleared when the island hides.
 */
let state: CallIslandState | undefined;
/**
 * The speakers last drawn, as JSON. It starts undefined so that even an empty list, "[]", is drawn
 * the first time.
 */
let shownSpeakers: string | undefined;
let clock: ReturnType<typeof setInterval> | undefined;

const readMicrophone = ({ isMicMuted, isMicDisabled, isMicPending }: ActiveCallState): ReportedDevice => ({
  isOff: isMicMuted,
  isDisabled: isMicDisabled,
  isPending: isMicPending,
});
const readCamera = ({ isCameraOff, isCameraDisabled, isCameraPending }: ActiveCallState): ReportedDevice => ({
  isOff: isCameraOff,
  isDisabled: isCameraDisabled,
  isPending: isCameraPending,
});

const microphone = new DeviceButton(find<HTMLButtonElement>("microphone"), {
  icon: "microphone",
  label: texts.microphone,
  turnOff: texts.mute,
  turnOn: texts.unmute,
  command: "toggle-mic",
  read: () => state && readMicrophone(state.call),
  render,
});
const camera = new DeviceButton(find<HTMLButtonElement>("camera"), {
  icon: "camera",
  label: texts.camera,
  turnOff: texts.cameraOff,
  turnOn: texts.cameraOn,
  command: "toggle-camera",
  read: () => state && readCamera(state.call),
  render,
});

function showTime(): void {
  if (!state) return;
  // Computed from the joining time rather than by counting ticks, so a late tick causes no drift:
  // 65,000 ms after joining gives 65 seconds.
  const time = formatClockDuration((Date.now() - state.call.joinedAt) / 1000);
  for (const element of island.querySelectorAll("time")) setText(element, time);
}

function showSpeakers({ activeSpeakers }: ActiveCallState): void {
  // Compared by content, so a redraw with the same speakers, such as after a click on a device
  // button, does not rebuild the avatars.
  const serialized = JSON.stringify(activeSpeakers);
  if (serialized === shownSpeakers) return;
  shownSpeakers = serialized;
  const [first] = activeSpeakers;
  island.dataset.lead = first ? "avatar" : "glyph";
  find("lead").replaceChildren(first ? createAvatar(first) : drawIcon("phone"));
  // The icon or avatar is created a second time because a DOM node can have only one parent;
  // reusing the one from "lead" would move it.
  find("speakers").replaceChildren(...(first ? activeSpeakers.map(createAvatar) : [drawIcon("phone")]));
}

function render(): void {
  if (!state) return;
  const { call, notch, isExpanded } = state;
  const shape = getIslandSize(notch, isExpanded);
  const sizes = {
    "notch-width": notch.width,
    "notch-height": notch.height,
    "compact-width": getIslandSize(notch, false).width,
    "expanded-width": getIslandSize(notch, true).width,
    width: shape.width,
    height: shape.height,
  };
  for (const [name, length] of Object.entries(sizes)) island.style.setProperty(`--${name}`, `${length}px`);

  island.toggleAttribute("data-expanded", isExpanded);
  // Uses the reported mute state, whereas "data-muted" below follows what the button shows, which
  // can be ahead of the report just after a click.
  island.toggleAttribute("data-speaking", call.isLocalSpeaking && !call.isMicMuted);
  island.toggleAttribute("data-sharing", call.isScreenSharing);
  island.toggleAttribute("data-muted", microphone.render(readMicrophone(call)));
  camera.render(readCamera(call));

  // An empty title also gets the fallback text.
  setText(find("title"), call.title || texts.untitled);
  const participants = call.participantCount === 1 ? texts.participantsOne : texts.participantsOther;
  setText(find("participants"), participants.replace("{{count}}", String(call.participantCount)));
  showSpeakers(call);
  showTime();
}

callIsland.onState((next) => {
  // Has to be compared before `state` is replaced. The first state counts as a change too, with
  // nothing to forget yet.
  if (state?.call.meetingHash !== next.call.meetingHash) {
    microphone.reset();
    camera.reset();
  }
  state = next;
  // Later states keep the running interval. Hiding sets `clock` back to undefined, so the next
  // state can start a new one.
  clock ??= setInterval(showTime, CLOCK_MS);
  phases.appear();
  render();
});

callIsland.onHide(() =>
  phases.hide(() => {
    // Runs when `phases` calls back, so the time keeps counting until then.
    clearInterval(clock);
    clock = undefined;
  }),
);

document.title = texts.windowTitle;
island.role = "group";
island.ariaLabel = texts.label;
find("muted").append(drawCrossedOut("microphone"));

const openButton = find("open");
openButton.title = texts.open;
openButton.ariaLabel = texts.open;
openButton.append(drawIcon("open"));
openButton.addEventListener("click", () => callIsland.command("open"));

const endButton = find("end");
endButton.title = texts.end;
endButton.ariaLabel = texts.end;
endButton.append(drawIcon("end"));
endButton.addEventListener("click", () => {
  // While the island is ending, another click sends no second "leave".
  if (phases.isEnding) return;
  phases.end();
  callIsland.command("leave");
});

window.__islandPointer = createPointerReceiver(island);
callIsland.ready();
