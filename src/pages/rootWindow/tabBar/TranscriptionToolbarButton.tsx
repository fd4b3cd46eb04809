/*
 * Shows the button that starts, cancels or stops an external transcription, with its status while
 * active and a microphone menu beside it while idle. The state comes from small atoms derived from
 * the store; a click just dispatches an action, and the look changes when the store's status does.
 * The running time is refreshed by a timer that forces renders, whereas the audio level bypasses
 * React and goes straight into a CSS variable.
 */
import { atom } from "jotai/vanilla";
import { type MouseEvent, memo, useEffect, useLayoutEffect, useReducer, useRef } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { combineUndos } from "../../../lang/undo.shared.ts";
import {
  externalMeetingAtom,
  externalMeetingDetectionAvailabilityAtom,
  externalMeetingStatusAtom,
  isExternalTranscriptionLive,
} from "../../../state/live/meetingState.shared.ts";
import { isExternalMeetingDetectionEnabledAtom } from "../../../state/settings/externalMeetingSettings.shared.ts";
import {
  EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED,
  EXTERNAL_TRANSCRIPTION_STOP_CLICKED,
} from "../../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../../store/store.shared.ts";
import { ChevronDownIcon, MicrophoneIcon } from "../../kit/icons.tsx";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { useMenuButton } from "../popupMenu.ts";
import { ChromeButton } from "./ChromeButton.tsx";
import { buildMicrophoneMenu, MICROPHONE_MENU_LOG } from "./microphoneMenu.ts";
import { getTranscriptionButtonTexts } from "./transcriptionTexts.ts";

/** Stops a double click from cancelling the transcription that its first click started. */
const START_CLICK_GUARD_MS = 500;
/** Shorter than a second, so that timer drift never makes the clock skip one. */
const CLOCK_REFRESH_MS = 500;
/**
 * Share of the audio level that sets the vertical scale of each bar, held between 0.22 and 1: a
 * level of 0.5 gives 0.26, 0.39, 0.5 and 0.34, while a level of 0 gives 0.22 for all four. The
 * weights also serve as React keys, so they have to stay distinct.
 */
const LEVEL_BAR_WEIGHTS = [0.52, 0.78, 1, 0.68];

/** One atom per field, so that the audio level, which changes many times a second, renders nothing. */
const platformAtom = atom((get) => get(externalMeetingAtom).platform);
const startedAtAtom = atom((get) => get(externalMeetingAtom).startedAt);
const pausedAtAtom = atom((get) => get(externalMeetingAtom).pausedAt);
/**
 * Yields a new object at each evaluation, but is evaluated again just when one of the four inputs
 * changes, so level updates don't reach the component.
 */
const transcriptionAtom = atom((get) => ({
  status: get(externalMeetingStatusAtom),
  platform: get(platformAtom),
  startedAt: get(startedAtAtom),
  pausedAt: get(pausedAtAtom),
}));

const isDetectionBlockedAtom = atom(
  (get) =>
    get(isExternalMeetingDetectionEnabledAtom) &&
    get(externalMeetingDetectionAvailabilityAtom) === "unavailable",
);

export const TranscriptionToolbarButton = memo(function TranscriptionToolbarButton() {
  const state = useAtomValue(transcriptionAtom);
  const isActive = isExternalTranscriptionLive(state.status);
  // Active but not yet live is the phase in which the button is busy and offers to cancel instead
  // of stop.
  const isLive = state.status === "streaming";
  const isPaused = isLive && state.pausedAt !== null;
  const isRunning = isLive && !isPaused;
  const { label, action, status } = getTranscriptionButtonTexts(
    state,
    Date.now(),
    useAtomValue(isDetectionBlockedAtom),
  );

  // The tick count itself is unused; raising it forces the render that calls `Date.now()` anew. A
  // paused or idle button sets no timer.
  const [, refreshClock] = useReducer((ticks: number) => ticks + 1, 0);
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(refreshClock, CLOCK_REFRESH_MS);
    return () => clearInterval(timer);
  }, [isRunning]);

  // Minus infinity lets a first click through even if the page is under 500 ms old, which a start
  // value of 0 would block.
  const lastStartClick = useRef(Number.NEGATIVE_INFINITY);
  const toggle = ({ detail: clickCount }: MouseEvent) => {
    // The second click of a double click on Stop would start the next transcription.
    if (!isActive && clickCount > 1) return;
    // After a start at 1000 ms, a click at 1300 ms is ignored, while one at 1600 ms stops or
    // cancels the now active transcription. Stop clicks don't set the time, so they don't hold up
    // the next start.
    if (performance.now() - lastStartClick.current < START_CLICK_GUARD_MS) return;
    if (!isActive) lastStartClick.current = performance.now();
    dispatch({
      type: isActive ? EXTERNAL_TRANSCRIPTION_STOP_CLICKED : EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED,
    });
  };

  return (
    <div className="transcription" data-active={isActive} data-live={isLive} data-paused={isPaused}>
      <ChromeButton
        className="transcribe"
        label={action}
        title={status ? t("toolbar.transcriptionStatusAction", { status, action }) : action}
        aria-description={status}
        aria-busy={isActive && !isLive}
        tone={isActive ? "danger" : "default"}
        onClick={toggle}
      >
        {isLive && <span className="live-dot" />}
        {!isActive && <MicrophoneIcon />}
        {isActive ? (
          <span className="transcription-status" data-label={label} />
        ) : (
          <span className="roomy-label">{label}</span>
        )}
        {isRunning && <TranscriptionLevelMeter />}
        {isActive && (
          <span className="transcription-stop">
            {t(isLive ? "toolbar.stopTranscriptionShort" : "toolbar.cancelTranscriptionShort")}
          </span>
        )}
      </ChromeButton>
      {!isActive && <MicrophoneMenuButton />}
    </div>
  );
});

function MicrophoneMenuButton() {
  const open = useMenuButton(buildMicrophoneMenu, MICROPHONE_MENU_LOG);
  return (
    <ChromeButton
      className="microphone-menu"
      label={t("toolbar.microphoneSettings")}
      opensMenu
      onClick={open}
    >
      <ChevronDownIcon />
    </ChromeButton>
  );
}

/** Passes the level to the style sheet without a render, and only while the page is visible. */
function TranscriptionLevelMeter() {
  const meter = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const showLevel = () => {
      if (document.hidden) return;
      meter.current?.style.setProperty("--level", String(desktopStore.get(externalMeetingAtom).audioLevel));
    };
    // Sets the level before the first paint. The listener below repeats this when the page becomes
    // visible, since changes made while it was hidden were skipped.
    showLevel();
    document.addEventListener("visibilitychange", showLevel);
    return combineUndos(desktopStore.sub(externalMeetingAtom, showLevel), () =>
      document.removeEventListener("visibilitychange", showLevel),
    );
  }, []);
  return (
    <span ref={meter} className="level-meter" aria-hidden="true">
      {LEVEL_BAR_WEIGHTS.map((weight) => (
        <span key={weight} style={{ scale: `1 clamp(0.22, var(--level, 0) * ${weight}, 1)` }} />
      ))}
    </span>
  );
}
