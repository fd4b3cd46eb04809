/*
 * Draws the transcription dock, a pill with a panel that expands, from what the main process
 * sends. Each message replaces one module variable (state, layout, lines or lit dots) and redraws
 * the parts that depend on it, so the messages may arrive in any order. Clicks change nothing
 * here: they go out as commands, and the display follows when the next state arrives.
 */
import type { DockLayout, TranscriptionDockApi } from "../../external-meeting/dock/dockProtocol.shared.ts";
import { screenSharing } from "../../i18n/en/screenSharing.shared.ts";
import { formatClockDuration } from "../../lang/clockDuration.shared.ts";
import { MS_PER_SECOND } from "../../lang/time.shared.ts";
import type { TranscriptionIndicatorState, TranscriptLine } from "../../state/live/transcriptionIndicator.ts";
import { drawLineIcon, drawShape, LOGO_MARK } from "../kit/drawShape.ts";
import { find, setText } from "../kit/elements.ts";
import { followPointer } from "./followPointer.ts";
import "../kit/theme.css";
import "./transcriptionDock.css";

declare global {
  const transcriptionDock: TranscriptionDockApi;
}

const texts = screenSharing.transcriptionDock;

const CLOCK_TICK_MS = 500;
const STICKY_SCROLL_DISTANCE = 48;

const PAUSE = "M7 5.5v9M13 5.5v9";
const PLAY = "m7 5 8 5-8 5Z";
const STOP = "M6 6h8v8H6Z";

const root = document.documentElement;
const panel = find("panel");
const pill = find<HTMLButtonElement>("pill");
const pauseButton = find<HTMLButtonElement>("pause");
const stopButton = find<HTMLButtonElement>("stop");
const lineList = find("lines");
const notice = find("notice");
/** By the line's id. */
const paragraphs = new Map<number, HTMLElement>();

let state: TranscriptionIndicatorState | undefined;
let layout: DockLayout = { isExpanded: false, pillTop: 0 };
let lines: readonly TranscriptLine[] = [];
let litDots = 0;
let clock: ReturnType<typeof setInterval> | undefined;

/**
 * Before the first state arrives this is false, since a missing state counts as not paused.
 */
const isPaused = () => (state?.pausedAt ?? null) !== null;
const isPending = () => !state || state.status === "starting" || state.status === "finishing";

function getTone(): string {
  // The order matters: a paused state shows as paused even while its status is starting or
  // finishing. Once both checks have failed, a state is known to exist, which the assertion below
  // relies on.
  if (isPaused()) return "paused";
  if (isPending()) return "pending";
  return state!.status === "streaming" ? "live" : "warning";
}

function getStatusText(): string {
  if (isPaused()) return texts.paused;
  const status = state?.status ?? "starting";
  return status === "streaming" ? texts.transcribing : texts[status];
}

function label(button: HTMLButtonElement, text: string, shape: string): void {
  // The title doubles as a record of what was drawn last, so repeated states leave the icon alone.
  // A new shape is drawn only together with a new text.
  if (button.title === text) return;
  button.title = text;
  button.ariaLabel = text;
  button.replaceChildren(drawLineIcon(shape));
}

function showElapsedTime(): void {
  const { startedAt = null, pausedAt = null, pausedTotalMs = 0 } = state ?? {};
  // While paused, the time stands still at the moment of the pause. Started at 1,000, paused at
  // 61,000 and with 10,000 ms of earlier pauses, it gives 50,000 ms, or 50 seconds.
  const elapsed = startedAt === null ? "" : (pausedAt ?? Date.now()) - startedAt - pausedTotalMs;
  setText(find("elapsed"), elapsed === "" ? "" : formatClockDuration(elapsed / MS_PER_SECOND));
}

function updateClock(): void {
  // Clearing first keeps at most one interval alive, however often states and layouts arrive.
  clearInterval(clock);
  showElapsedTime();
  const isRunning = (state?.startedAt ?? null) !== null && !isPaused() && state?.status !== "finishing";
  if (layout.isExpanded && isRunning) clock = setInterval(showElapsedTime, CLOCK_TICK_MS);
}

function showDots(): void {
  const isLive = state?.status === "streaming" && !isPaused();
  // A level of 3 lights the dots 0, 1 and 2. The level is kept while paused but lights nothing.
  for (const [index, dot] of [...find("dots").children].entries()) {
    dot.toggleAttribute("data-lit", isLive && index < litDots);
  }
}

/** Keeps the paragraphs of known lines, or a screen reader would repeat them and a text selection would be lost. */
function showLines(): void {
  const { scrollHeight, scrollTop, clientHeight } = lineList;
  // Measured before the paragraphs change, because new text raises the scroll height. With a
  // height of 1000, a view of 400 and a scroll position of 560, 40 px are left, so the list keeps
  // following the newest line.
  const isAtBottom = scrollHeight - scrollTop - clientHeight <= STICKY_SCROLL_DISTANCE;
  const shownIds = new Set(lines.map(({ id }) => id));
  for (const [id, paragraph] of paragraphs) {
    if (shownIds.has(id)) continue;
    paragraph.remove();
    paragraphs.delete(id);
  }
  let next = lineList.firstElementChild!;
  for (const { id, text, isSelf } of lines) {
    const paragraph = paragraphs.get(id) ?? document.createElement("p");
    paragraphs.set(id, paragraph);
    paragraph.className = "own-direction";
    paragraph.toggleAttribute("data-self", isSelf);
    setText(paragraph, text);
    if (paragraph === next) next = next.nextElementSibling!;
    else next.before(paragraph);
  }
  notice.hidden = lines.length > 0;
  setText(notice, isPaused() ? texts.paused : texts.listening);
  if (isAtBottom) lineList.scrollTop = lineList.scrollHeight;
}

function showState(next: TranscriptionIndicatorState): void {
  // Read before the new state is stored, as the helpers below all look at the shared variable.
  const wasPaused = isPaused();
  state = next;
  root.dataset.tone = getTone();
  setText(find("status"), getStatusText());
  pill.title = next.label ? `${texts.open} — ${next.label}` : texts.open;
  label(pauseButton, isPaused() ? texts.resume : texts.pause, isPaused() ? PLAY : PAUSE);
  pauseButton.disabled = isPending();
  stopButton.disabled = next.status === "finishing";
  updateClock();
  showDots();
  // Of what the list shows, only the notice depends on the state, and only on whether it is
  // paused.
  if (isPaused() !== wasPaused) showLines();
}

function showLayout(next: DockLayout): void {
  layout = next;
  panel.inert = !next.isExpanded;
  pill.style.top = `${next.pillTop}px`;
  updateClock();
  if (next.isExpanded) showLines();
}

/** Selecting text in the transcript ends with a click, which must not open the meeting. */
function open(): void {
  // A missing selection gives undefined here and counts as nothing selected, so the click still
  // opens.
  if (getSelection()?.isCollapsed !== false) transcriptionDock.sendCommand("open");
}

followPointer(root, pill, transcriptionDock);
// The click that ends a drag does not get here: the drag code stops it in the capture phase.
pill.addEventListener("click", open);
panel.addEventListener("click", open);
pauseButton.addEventListener("click", (event) => {
  // If the click bubbled up to the panel, it would send the open command too.
  event.stopPropagation();
  transcriptionDock.sendCommand(isPaused() ? "resume" : "pause");
});
stopButton.addEventListener("click", (event) => {
  event.stopPropagation();
  transcriptionDock.sendCommand("stop");
});

document.title = texts.transcribing;
panel.ariaLabel = texts.panelLabel;
lineList.ariaLabel = texts.panelLabel;
// A long transcript must also scroll with the keyboard.
lineList.tabIndex = 0;
pill.ariaLabel = texts.open;
pill.prepend(drawShape("mark", LOGO_MARK));
label(stopButton, texts.stop, STOP);

transcriptionDock.onState(showState);
transcriptionDock.onLayout(showLayout);
transcriptionDock.onLevel((count) => {
  litDots = count;
  showDots();
});
transcriptionDock.onLines((latest) => {
  lines = latest;
  showLines();
});
// Sent last, when all four listeners are registered.
transcriptionDock.ready();
