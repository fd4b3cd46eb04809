/*
 * Decides when the island is shown, expanded or hidden, and owns its window. Changes of focus,
 * displays, workspace, notch probe and screen sharing are gathered by a short debounce, while call
 * changes, hovering and window events mostly evaluate directly. Both end in `#evaluate`, which
 * weighs the latest call against its surroundings and leads to `#show` or `#hideIsland`. Timers
 * then handle what must wait: animations, retiring a hidden window, and bringing back a call that
 * was left but not ended. `tearDown` releases the subscriptions, the timers and the window.
 */
import { app, screen } from "electron";
import { BackgroundTimer } from "../../lang/backgroundTimer.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { NotchedDisplay, NotchFinder } from "../../platform/nativeHelpers/notchProbe.ts";
import { watchWindowAttention } from "../../rootWindow/attention/windowAttention.ts";
import type { FloatingWindowFailure } from "../../rootWindow/floatingWindow/floatingWindow.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { isWindowInForeground } from "../../rootWindow/visibility.ts";
import { isPillBurnedIntoCapture, subscribeNativeScreenSharingState } from "../../state/live/captureState.ts";
import { SERVER_TAB_ACTIVATED, SIDE_BAR_SERVER_SELECTED } from "../../store/actions.shared.ts";
import { listen } from "../../store/store.shared.ts";
import {
  isActiveWorkspaceTabContents,
  subscribeActiveWorkspaceChange,
} from "../../workspaceContents/workspaceContents.ts";
import { runCallCommand } from "./callCommands.ts";
import type { CallIslandCommand } from "./islandProtocol.shared.ts";
import type { IslandWindow, IslandWindowListeners } from "./islandWindow.ts";
import type { LiveCall, LiveCalls } from "./liveCalls.ts";
import { PointerWatch } from "./pointerWatch.ts";

const logger = createLogger("call-island");

const EVALUATE_DEBOUNCE_MS = 60;
/**
 * A pointer that comes back within this time keeps the island expanded.
 */
const HOVER_LEAVE_DELAY_MS = 250;
/** The page animates the collapse in a window that is still large. */
const ISLAND_COLLAPSE_ANIMATION_MS = 460;
const ISLAND_HIDE_ANIMATION_MS = 300;
const HIDDEN_WINDOW_RETENTION_MS = 30_000;
const LEAVE_RECOVERY_MS = 4000;
/** How often the window is created for one call if it keeps failing. */
const MAX_WINDOWS = 3;

/**
 * Crashes and closed windows have no entry, because `#recover` handles them separately.
 */
const FAILURES = {
  "load-failed": "Island failed to load",
  "not-ready": "Island failed to load",
  unresponsive: "Island became unresponsive",
} as const;

interface Dependencies {
  readonly calls: LiveCalls;
  readonly notch: NotchFinder;
  createWindow(listeners: IslandWindowListeners): IslandWindow;
}

/** Shows the latest call around the notch of a Mac's display while its page is out of view. */
export class CallIsland {
  readonly #calls: LiveCalls;
  readonly #notch: NotchFinder;
  readonly #openWindow: Dependencies["createWindow"];
  /**
   * Must stay above the timers: fields are initialized in order, and `#createTimer` reads this
   * signal.
   */
  readonly #stopped = new AbortController();
  readonly #evaluateTimer = this.#createTimer();
  readonly #hoverTimer = this.#createTimer();
  readonly #collapseTimer = this.#createTimer();
  readonly #hideTimer = this.#createTimer();
  readonly #hiddenWindowTimer = this.#createTimer();
  readonly #leaveRecoveryTimer = this.#createTimer();
  readonly #pointer: PointerWatch;
  readonly #unsubscribe: Undo;
  #window: IslandWindow | undefined;
  /**
   * The display last used by `#show`, kept so that the pointer check and the delayed shrinking can
   * use it between evaluations.
   */
  #target: NotchedDisplay | undefined;
  /**
   * What the page is told. The size of the window follows separately, in `#isWindowExpanded`.
   */
  #isExpanded = false;
  /** Stays true until the collapse has been animated. */
  #isWindowExpanded = false;
  /** The user has left the call on the island, and the page has yet to end it. */
  #isDismissed = false;
  /** How many windows have failed during this call. */
  #failures = 0;

  constructor({ calls, notch, createWindow }: Dependencies) {
    this.#calls = calls;
    this.#notch = notch;
    this.#openWindow = createWindow;
    this.#pointer = new PointerWatch({
      getIsland: () => {
        // Without a visible window there are no bounds to compare the pointer with.
        if (!this.#window?.isVisible || !this.#target) return undefined;
        return { bounds: this.#window.bounds, notch: this.#target.notch, isExpanded: this.#isExpanded };
      },
      onHover: (isHovered) => this.#setHovered(isHovered),
      onMove: (position) => this.#window?.movePointer(position),
    });
    this.#unsubscribe = this.#followSurroundings();
  }

  /** Call when the latest call has changed. */
  callChanged(isOtherCall: boolean): void {
    // A dismissal, a pending recovery and the failure count belong to the previous call and must
    // not affect this one.
    if (isOtherCall) {
      this.#isDismissed = false;
      this.#failures = 0;
      this.#leaveRecoveryTimer.cancel();
      // Starts the probe early, also while the call is in view.
      if (this.#calls.latest) this.#notch.findNotchedDisplay();
    }
    // An update of the same call refreshes the island without restacking its window.
    this.#evaluate({ isRestack: isOtherCall });
  }

  tearDown(): void {
    this.#stopped.abort();
    this.#unsubscribe();
    this.#destroyWindow();
  }

  #createTimer(): BackgroundTimer {
    return new BackgroundTimer(this.#stopped.signal);
  }

  #followSurroundings(): Undo {
    const scheduleEvaluate = () => this.#scheduleEvaluate();
    const rootWindow = getLiveRootWindow();
    const windows = listenTo(app);
    windows.on("browser-window-focus", scheduleEvaluate);
    windows.on("browser-window-blur", scheduleEvaluate);
    const displays = listenTo(screen);
    displays.on("display-added", scheduleEvaluate);
    displays.on("display-removed", scheduleEvaluate);
    displays.on("display-metrics-changed", scheduleEvaluate);
    return combineUndos(
      windows.stop,
      displays.stop,
      rootWindow ? watchWindowAttention(rootWindow, scheduleEvaluate) : () => {},
      subscribeActiveWorkspaceChange(scheduleEvaluate),
      listen(SIDE_BAR_SERVER_SELECTED, scheduleEvaluate),
      listen(SERVER_TAB_ACTIVATED, scheduleEvaluate),
      this.#notch.onNotchProbeSettled(scheduleEvaluate),
      subscribeNativeScreenSharingState(scheduleEvaluate),
    );
  }

  #scheduleEvaluate(): void {
    // Does not rearm a running timer, so a steady stream of events can't postpone the evaluation
    // beyond 60 ms.
    if (!this.#evaluateTimer.isArmed) this.#evaluateTimer.arm(EVALUATE_DEBOUNCE_MS, () => this.#evaluate());
  }

  /** Shows or hides the island, and brings it up to date. */
  #evaluate({ isRestack = true } = {}): void {
    // This run covers whatever a pending one would have handled.
    this.#evaluateTimer.cancel();
    const call = this.#calls.latest;
    const isInView = call !== undefined && isCallInView(call);
    // Once the user has seen the call in its page again, leaving that page may bring the island
    // back.
    if (isInView) this.#isDismissed = false;
    // A screen share that can't leave the app's floating windows out shows them to everyone.
    const isWanted = !isInView && !this.#isDismissed && !isPillBurnedIntoCapture();
    // Null covers three cases: no call, an unwanted island, and no notched display.
    const target = call && isWanted ? this.#notch.findNotchedDisplay() : null;
    if (call && target) this.#show(call, target, isRestack);
    // An undefined target means that the probe has not answered yet: leave the island as it is.
    else if (target === null) this.#hideIsland();
  }

  #show(call: LiveCall, target: NotchedDisplay, isRestack: boolean): void {
    // Once three windows have failed for this call, none is created, and the readiness check below
    // ends the method.
    if (!this.#window && this.#failures < MAX_WINDOWS) this.#window = this.#createWindow();
    const window = this.#window;
    // Comes before the readiness check, so that a window that is needed again is not retired while
    // it loads.
    this.#hiddenWindowTimer.cancel();
    // Nothing is lost by returning: `onReady` evaluates again and shows the call then.
    if (!window?.isReady) return;
    // The call may return during the hide animation, whose timer would otherwise hide the window
    // again.
    this.#hideTimer.cancel();
    this.#target = target;
    // Only enlarges the window, before the page is told to expand. Shrinking is left to the
    // timers, which wait for the animations.
    if (this.#isExpanded) this.#isWindowExpanded = true;
    window.positionWindow(target, this.#isWindowExpanded);
    const state = { call: call.state, notch: target.notch, isExpanded: this.#isExpanded };
    window.show(state, { isRestack });
    // macOS may move a window when it shows it.
    window.positionWindow(target, this.#isWindowExpanded);
    this.#pointer.startPointerPoll();
  }

  #hideIsland(): void {
    const window = this.#window;
    // Hiding is already under way, and further evaluations must not restart its animation.
    if (!window || this.#hideTimer.isArmed) return;
    if (!window.isVisible) {
      this.#retireHiddenWindow();
      return;
    }
    this.#hoverTimer.cancel();
    // The window keeps its size during the hide animation. The callback below resets it instead.
    this.#collapseTimer.cancel();
    this.#isExpanded = false;
    this.#pointer.stopPointerPoll();
    window.startHiding();
    this.#hideTimer.arm(ISLAND_HIDE_ANIMATION_MS, () => {
      window.hide();
      this.#isWindowExpanded = false;
      this.#retireHiddenWindow();
    });
  }

  /** Keeps the hidden window for a while if it may be needed again. */
  #retireHiddenWindow(): void {
    if (!this.#calls.latest) this.#destroyWindow();
    else if (!this.#hiddenWindowTimer.isArmed) {
      // Armed only once, so repeated evaluations do not extend the 30 seconds.
      this.#hiddenWindowTimer.arm(HIDDEN_WINDOW_RETENTION_MS, () => {
        if (!this.#window?.isVisible) this.#destroyWindow();
      });
    }
  }

  #destroyWindow(): void {
    this.#pointer.stopPointerPoll();
    // The leave recovery timer is not among these, because a dismissed call must be able to return
    // even if its window is gone.
    for (const timer of [this.#hoverTimer, this.#collapseTimer, this.#hideTimer, this.#hiddenWindowTimer]) {
      timer.cancel();
    }
    this.#isExpanded = false;
    this.#isWindowExpanded = false;
    this.#window?.destroy();
    this.#window = undefined;
  }

  #createWindow(): IslandWindow {
    return this.#openWindow({
      onReady: () => this.#evaluate(),
      onFailure: (failure) => this.#recover(failure),
      onCommand: (command) => this.#run(command),
      onHover: (isHovered) => this.#setHovered(isHovered),
      onPanelChange: () => this.#evaluate({ isRestack: false }),
    });
  }

  #recover(failure: FloatingWindowFailure): void {
    if (failure.kind === "load-failed") logger.warn("Failed to load the call island", failure.error);
    this.#destroyWindow();
    // A closed window is neither counted as a failure nor replaced right away, but a later
    // evaluation may open a new one.
    if (failure.kind === "closed") return;
    const reason =
      failure.kind === "crashed" ? `Island renderer exited (${failure.reason})` : FAILURES[failure.kind];
    logger.warn(`${reason}; recreating the island`);
    // The third failure brings this to 3, where `#show` stops creating windows until another call
    // resets it.
    this.#failures += 1;
    this.#scheduleEvaluate();
  }

  /**
   * Both the pointer watch and the island's page report hovering here. Entering acts at once, and
   * leaving waits.
   */
  #setHovered(isHovered: boolean): void {
    if (!this.#window || !this.#calls.latest) return;
    this.#hoverTimer.cancel();
    if (isHovered) {
      // Without this, a pointer returning during the collapse animation would have the window
      // shrink around an expanded island.
      this.#collapseTimer.cancel();
      this.#isExpanded = true;
      this.#evaluate();
      return;
    }
    this.#hoverTimer.arm(HOVER_LEAVE_DELAY_MS, () => {
      this.#isExpanded = false;
      this.#evaluate();
      // Runs 460 ms after the page was told to collapse, so about 710 ms after the pointer left.
      this.#collapseTimer.arm(ISLAND_COLLAPSE_ANIMATION_MS, () => {
        this.#isWindowExpanded = false;
        if (this.#target) this.#window?.positionWindow(this.#target, false);
      });
    });
  }

  #run(command: CallIslandCommand): void {
    const call = this.#calls.latest;
    if (!call) return;
    if (command === "leave") this.#dismiss(call);
    // Checked when it is called, not now. It compares pages, so a new state of the same call does
    // not make the control outdated.
    const isCurrent = () => this.#window?.isOnScreen === true && this.#calls.latest?.page === call.page;
    runCallCommand(command, call, isCurrent);
  }

  /** Hides the island at once. It returns if the page does not end the call. */
  #dismiss({ page, state }: LiveCall): void {
    this.#isDismissed = true;
    this.#evaluate();
    this.#leaveRecoveryTimer.arm(LEAVE_RECOVERY_MS, () => {
      const call = this.#calls.latest;
      // Leaves the island alone if the call has ended, or if the latest one is on another page or
      // in another meeting.
      if (call?.page !== page || call.state.meetingHash !== state.meetingHash) return;
      this.#isDismissed = false;
      this.#evaluate();
    });
  }
}

/**
 * All three conditions must hold, so a call in the active tab still gets the island while the root
 * window is in the background.
 */
function isCallInView({ page }: LiveCall): boolean {
  const rootWindow = getLiveRootWindow();
  return rootWindow !== undefined && isWindowInForeground(rootWindow) && isActiveWorkspaceTabContents(page);
}
