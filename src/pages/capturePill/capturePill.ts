/*
 * Draws the capture pill from the states that the main process sends, and reports clicks back to
 * it. Each state passes through showState, which replaces the shared `state`, renders it and
 * restarts the ticker for the timer. Clicks don't change the pill themselves: it changes when the
 * next state arrives. The listener is registered before the page reports that it is ready and asks
 * for the state, so that the answer finds it in place.
 */
import { screenSharing } from "../../i18n/en/screenSharing.shared.ts";
import type { CapturePillApi, CapturePillState } from "../../screenSharing/pill/capturePillState.shared.ts";
import { drawLineIcon } from "../kit/drawShape.ts";
import { find, setText } from "../kit/elements.ts";
import { describeRow, describeTimer, getChipDot, isCapturing, isTimerRunning } from "./pillView.ts";
import "../kit/theme.css";
import "./capturePill.css";

declare global {
  const screenSharingOverlay: CapturePillApi;
}

const texts = screenSharing.overlay;

const TICK_MS = 500;
const STATE_REQUEST_DELAY_MS = 2500;

const COLLAPSE = "m6 8 4 4 4-4";
const EXPAND = "m6 12 4-4 4 4";

const pill = document.querySelector("main")!;
const [dot, label, timer] = [find("dot"), find("label"), find("timer")];
const middleButton = find<HTMLButtonElement>("middle");
const stopButton = find<HTMLButtonElement>("stop");
const toggleButton = find<HTMLButtonElement>("toggle");

/**
 * Undefined until the first state arrives. Until then the timer, the middle button and Escape do
 * nothing.
 */
let state: CapturePillState | undefined;
/** When the clip's state last changed. */
let clipSince = 0;
let ticker: ReturnType<typeof setInterval> | undefined;
let stateRequest: ReturnType<typeof setTimeout> | undefined;

function setTitle(element: HTMLElement, title: string): void {
  element.title = title;
  element.ariaLabel = title;
}

function showTimer(): void {
  if (!state) return;
  const { text, isEnding = false } = describeTimer(state, clipSince, Date.now());
  setText(timer, text);
  timer.toggleAttribute("data-ending", isEnding);
}

/** Asks again in case the answer to a command got lost, and keeps asking until a stop is settled. */
function requestStateLater(): void {
  // A request that is already waiting is kept, so repeated clicks don't postpone it.
  stateRequest ??= setTimeout(() => {
    stateRequest = undefined;
    screenSharingOverlay.requestState();
  }, STATE_REQUEST_DELAY_MS);
}

function showState(next: CapturePillState): void {
  // Compares with the previous state, so it must run before `state` is replaced.
  const isNewCapture = isCapturing(next) && !(state && isCapturing(state));
  const { clip } = state ?? {};
  // Elapsed time counts on from the moment a changed clip arrived. If an identical state also
  // moved clipSince, a clip received at 5000 ms would jump from 00:08 back to 00:05 after three
  // seconds. This precedes render, which already shows the timer.
  if (clip?.status !== next.clip?.status || clip?.elapsedMs !== next.clip?.elapsedMs) clipSince = Date.now();
  state = next;
  render(next);
  if (isNewCapture) {
    for (const animation of pill.getAnimations()) {
      // Cancelling first rewinds the animation, so it plays from the start even if it was still
      // running.
      animation.cancel();
      animation.play();
    }
  }
  clearInterval(ticker);
  if (isTimerRunning(next)) ticker = setInterval(showTimer, TICK_MS);
  // Any state counts as the answer to a waiting request. While a stop is pending, each state
  // schedules another request, which makes the page ask about every 2.5 seconds.
  clearTimeout(stateRequest);
  stateRequest = undefined;
  if (next.isStopPending) requestStateLater();
}

function render(next: CapturePillState): void {
  const row = describeRow(next);
  pill.hidden = !row;
  if (!row) return;
  const { isCollapsed } = next;
  pill.toggleAttribute("data-collapsed", isCollapsed);
  const { tone, isPulsing = false } = isCollapsed ? getChipDot(next) : row.dot;
  dot.dataset.tone = tone;
  dot.toggleAttribute("data-pulsing", isPulsing);
  setText(label, row.label);
  label.title = row.label;
  showTimer();

  middleButton.hidden = !row.middle;
  if (row.middle) {
    setText(middleButton, row.middle.text);
    setTitle(middleButton, row.middle.text);
    middleButton.disabled = row.middle.isDisabled;
  }
  setText(stopButton, row.stop.text);
  setTitle(stopButton, row.stop.title);
  stopButton.disabled = row.stop.isDisabled;
  stopButton.toggleAttribute("data-busy", row.stop.isBusy);

  const toggleText = isCollapsed ? texts.expand : texts.collapse;
  // The title also tells which icon is drawn, so the icon is rebuilt only when the direction
  // changes.
  if (toggleButton.title !== toggleText) {
    setTitle(toggleButton, toggleText);
    toggleButton.replaceChildren(drawLineIcon(isCollapsed ? EXPAND : COLLAPSE));
  }
  toggleButton.disabled = next.isStopPending;
}

middleButton.addEventListener("click", () => {
  // Derived from the latest state at the time of the click, so the command matches the button's
  // text. It is undefined when the row has no middle button.
  const command = state && describeRow(state)?.middle?.command;
  if (!command) return;
  screenSharingOverlay.sendClipCommand(command);
  requestStateLater();
});
stopButton.addEventListener("click", () => {
  screenSharingOverlay.stopSharing();
  requestStateLater();
});
toggleButton.addEventListener("click", () => screenSharingOverlay.toggleCollapsed());
document.addEventListener("keydown", (event) => {
  // Escape only collapses the pill. Without the check for isCollapsed, it would expand a collapsed
  // one.
  if (event.key !== "Escape" || !state || state.isCollapsed) return;
  event.preventDefault();
  screenSharingOverlay.toggleCollapsed();
});

document.title = texts.windowTitle;
pill.querySelector("h1")!.textContent = texts.windowTitle;
// The window is opaque where transparency needs a compositor.
document.documentElement.toggleAttribute("data-opaque", location.search.includes("opaque"));
screenSharingOverlay.onStateChange(showState);
screenSharingOverlay.ready();
screenSharingOverlay.requestState();
