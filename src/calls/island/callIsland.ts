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

const UPDATE_DEBOUNCE_MS = 60;
const HOVER_LEAVE_DELAY_MS = 250;
/** The page animates the collapse in a window that is still large. */
const COLLAPSE_ANIMATION_MS = 460;
const HIDE_ANIMATION_MS = 300;
const HIDDEN_WINDOW_RETENTION_MS = 30_000;
const LEAVE_RECOVERY_MS = 4000;
/** How often the window is created for one call if it keeps failing. */
const MAX_WINDOWS = 3;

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
  readonly #stopped = new AbortController();
  readonly #updateTimer = this.#createTimer();
  readonly #hoverTimer = this.#createTimer();
  readonly #collapseTimer = this.#createTimer();
  readonly #hideTimer = this.#createTimer();
  readonly #retentionTimer = this.#createTimer();
  readonly #leaveTimer = this.#createTimer();
  readonly #pointer: PointerWatch;
  readonly #unsubscribe: Undo;
  #window: IslandWindow | undefined;
  #target: NotchedDisplay | undefined;
  #isExpanded = false;
  /** Stays true until the collapse has been animated. */
  #hasExpandedSize = false;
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
    if (isOtherCall) {
      this.#isDismissed = false;
      this.#failures = 0;
      this.#leaveTimer.cancel();
      // Starts the probe early, also while the call is in view.
      if (this.#calls.latest) this.#notch.find();
    }
    this.#update({ isRaised: isOtherCall });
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
    const updateSoon = () => this.#updateSoon();
    const rootWindow = getLiveRootWindow();
    const windows = listenTo(app);
    windows.on("browser-window-focus", updateSoon);
    windows.on("browser-window-blur", updateSoon);
    const displays = listenTo(screen);
    displays.on("display-added", updateSoon);
    displays.on("display-removed", updateSoon);
    displays.on("display-metrics-changed", updateSoon);
    return combineUndos(
      windows.stop,
      displays.stop,
      rootWindow ? watchWindowAttention(rootWindow, updateSoon) : () => {},
      subscribeActiveWorkspaceChange(updateSoon),
      listen(SIDE_BAR_SERVER_SELECTED, updateSoon),
      listen(SERVER_TAB_ACTIVATED, updateSoon),
      this.#notch.onSettled(updateSoon),
      subscribeNativeScreenSharingState(updateSoon),
    );
  }

  #updateSoon(): void {
    if (!this.#updateTimer.isArmed) this.#updateTimer.arm(UPDATE_DEBOUNCE_MS, () => this.#update());
  }

  /** Shows or hides the island, and brings it up to date. */
  #update({ isRaised = true } = {}): void {
    this.#updateTimer.cancel();
    const call = this.#calls.latest;
    const isInView = call !== undefined && isCallInView(call);
    if (isInView) this.#isDismissed = false;
    // A screen share that can't leave the app's floating windows out shows them to everyone.
    const isWanted = !isInView && !this.#isDismissed && !isPillBurnedIntoCapture();
    const target = call && isWanted ? this.#notch.find() : null;
    if (call && target) this.#show(call, target, isRaised);
    // An undefined target means that the probe has not answered yet: leave the island as it is.
    else if (target === null) this.#hide();
  }

  #show(call: LiveCall, target: NotchedDisplay, isRaised: boolean): void {
    if (!this.#window && this.#failures < MAX_WINDOWS) this.#window = this.#createWindow();
    const window = this.#window;
    this.#retentionTimer.cancel();
    if (!window?.isReady) return;
    this.#hideTimer.cancel();
    this.#target = target;
    if (this.#isExpanded) this.#hasExpandedSize = true;
    window.place(target, this.#hasExpandedSize);
    const state = { call: call.state, notch: target.notch, isExpanded: this.#isExpanded };
    window.show(state, { isRaised });
    // macOS may move a window when it shows it.
    window.place(target, this.#hasExpandedSize);
    this.#pointer.start();
  }

  #hide(): void {
    const window = this.#window;
    if (!window || this.#hideTimer.isArmed) return;
    if (!window.isVisible) {
      this.#retireWindow();
      return;
    }
    this.#hoverTimer.cancel();
    this.#collapseTimer.cancel();
    this.#isExpanded = false;
    this.#pointer.stop();
    window.startHiding();
    this.#hideTimer.arm(HIDE_ANIMATION_MS, () => {
      window.hide();
      this.#hasExpandedSize = false;
      this.#retireWindow();
    });
  }

  /** Keeps the hidden window for a while if it may be needed again. */
  #retireWindow(): void {
    if (!this.#calls.latest) this.#destroyWindow();
    else if (!this.#retentionTimer.isArmed) {
      this.#retentionTimer.arm(HIDDEN_WINDOW_RETENTION_MS, () => {
        if (!this.#window?.isVisible) this.#destroyWindow();
      });
    }
  }

  #destroyWindow(): void {
    this.#pointer.stop();
    for (const timer of [this.#hoverTimer, this.#collapseTimer, this.#hideTimer, this.#retentionTimer]) {
      timer.cancel();
    }
    this.#isExpanded = false;
    this.#hasExpandedSize = false;
    this.#window?.destroy();
    this.#window = undefined;
  }

  #createWindow(): IslandWindow {
    return this.#openWindow({
      onReady: () => this.#update(),
      onFailure: (failure) => this.#recover(failure),
      onCommand: (command) => this.#run(command),
      onHover: (isHovered) => this.#setHovered(isHovered),
      onPanelChange: () => this.#update({ isRaised: false }),
    });
  }

  #recover(failure: FloatingWindowFailure): void {
    if (failure.kind === "load-failed") logger.warn("Failed to load the call island", failure.error);
    this.#destroyWindow();
    if (failure.kind === "closed") return;
    const reason =
      failure.kind === "crashed" ? `Island renderer exited (${failure.reason})` : FAILURES[failure.kind];
    logger.warn(`${reason}; recreating the island`);
    this.#failures += 1;
    this.#updateSoon();
  }

  #setHovered(isHovered: boolean): void {
    if (!this.#window || !this.#calls.latest) return;
    this.#hoverTimer.cancel();
    if (isHovered) {
      this.#collapseTimer.cancel();
      this.#isExpanded = true;
      this.#update();
      return;
    }
    this.#hoverTimer.arm(HOVER_LEAVE_DELAY_MS, () => {
      this.#isExpanded = false;
      this.#update();
      this.#collapseTimer.arm(COLLAPSE_ANIMATION_MS, () => {
        this.#hasExpandedSize = false;
        if (this.#target) this.#window?.place(this.#target, false);
      });
    });
  }

  #run(command: CallIslandCommand): void {
    const call = this.#calls.latest;
    if (!call) return;
    if (command === "leave") this.#dismiss(call);
    const isCurrent = () => this.#window?.isOnScreen === true && this.#calls.latest?.page === call.page;
    runCallCommand(command, call, isCurrent);
  }

  /** Hides the island at once. It returns if the page does not end the call. */
  #dismiss({ page, state }: LiveCall): void {
    this.#isDismissed = true;
    this.#update();
    this.#leaveTimer.arm(LEAVE_RECOVERY_MS, () => {
      const call = this.#calls.latest;
      if (call?.page !== page || call.state.meetingHash !== state.meetingHash) return;
      this.#isDismissed = false;
      this.#update();
    });
  }
}

function isCallInView({ page }: LiveCall): boolean {
  const rootWindow = getLiveRootWindow();
  return rootWindow !== undefined && isWindowInForeground(rootWindow) && isActiveWorkspaceTabContents(page);
}
