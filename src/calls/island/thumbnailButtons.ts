/*
 * Mirrors the latest call in the taskbar thumbnail's buttons. Changes of the call, the theme and
 * the window's attention all lead to one sync, which compares a key of what the buttons should
 * show with the key of what was last applied, and sets them only if the two differ. A click looks
 * up the latest call again and runs its command on that.
 */
import { type BrowserWindow, nativeTheme, type ThumbarButton } from "electron";
import { getUiLanguage, t } from "../../i18n/translate.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isWindowHidden } from "../../platform/windowPresence.ts";
import {
  type CallButtonIcon,
  getCallButtonIconPath,
  loadIconImage,
} from "../../rootWindow/attention/iconImages.ts";
import { watchWindowAttention } from "../../rootWindow/attention/windowAttention.ts";
import { runCallCommand } from "./callCommands.ts";
import type { ActiveCallState, CallCommand } from "./islandProtocol.shared.ts";
import type { LiveCalls } from "./liveCalls.ts";

/**
 * Can't collide with the key of a call, which is a JSON array and so never empty.
 */
const NO_BUTTONS = "";

/** Controls the latest call from the root window's thumbnail in the Windows taskbar. */
export class ThumbnailButtons {
  readonly #calls: LiveCalls;
  readonly #window: BrowserWindow;
  readonly #unsubscribe: Undo;
  /** The state that the current buttons show. Undefined if they must be set again. */
  #thumbarKey: string | undefined = NO_BUTTONS;

  /**
   * Sets no buttons by itself. They appear with the first `callChanged` or watched event.
   */
  constructor(calls: LiveCalls, window: BrowserWindow) {
    this.#calls = calls;
    this.#window = window;
    const theme = listenTo(nativeTheme);
    theme.on("updated", () => this.#syncThumbar());
    this.#unsubscribe = combineUndos(
      theme.stop,
      watchWindowAttention(window, () => this.#syncThumbar()),
    );
  }

  callChanged(): void {
    this.#syncThumbar();
  }

  tearDown(): void {
    this.#unsubscribe();
    // An undefined key also leads to clearing, because it doesn't tell whether buttons are left.
    if (this.#thumbarKey !== NO_BUTTONS && !this.#window.isDestroyed()) this.#window.setThumbarButtons([]);
    this.#thumbarKey = NO_BUTTONS;
  }

  #syncThumbar(): void {
    if (this.#window.isDestroyed()) return;
    const call = this.#calls.latest?.state;
    if (isWindowHidden(this.#window)) {
      // Windows drops the buttons together with the window's place in the taskbar.
      if (call) this.#thumbarKey = undefined;
      // Once the window is back, an undefined key differs from every string, so the next sync sets
      // the buttons. If the call ended meanwhile, an old call's key differs from `NO_BUTTONS`, and
      // the sync clears them.
      return;
    }
    const next = call ? describeButtons(call) : NO_BUTTONS;
    // Reports that change only the speakers, the participant count or the screen sharing stop
    // here, as the key leaves those out.
    if (next === this.#thumbarKey) return;
    const isApplied = this.#window.setThumbarButtons(call ? this.#buildThumbarButtons(call) : []);
    // If the buttons were not applied, the undefined key makes the next sync try again.
    this.#thumbarKey = isApplied ? next : undefined;
  }

  #buildThumbarButtons({
    isMicMuted,
    isMicDisabled,
    isCameraOff,
    isCameraDisabled,
  }: ActiveCallState): ThumbarButton[] {
    const texts = "screenSharing.callIsland";
    const create = (command: CallCommand, tooltip: string, icon: CallButtonIcon, isDisabled: boolean) => ({
      tooltip,
      icon: loadIconImage(getCallButtonIconPath(icon, isTaskbarDark())),
      flags: [isDisabled ? "disabled" : "enabled"],
      click: () => this.#run(command),
    });
    return [
      create(
        "toggle-mic",
        t(isMicMuted ? `${texts}.unmute` : `${texts}.mute`),
        isMicMuted ? "mic-off" : "mic",
        isMicDisabled,
      ),
      create(
        "toggle-camera",
        t(isCameraOff ? `${texts}.cameraOn` : `${texts}.cameraOff`),
        isCameraOff ? "camera-off" : "camera",
        isCameraDisabled,
      ),
      create("leave", t(`${texts}.end`), "leave", false),
    ];
  }

  #run(command: CallCommand): void {
    const call = this.#calls.latest;
    // Compares the pages, because `latest` builds a new object on each read and the calls
    // themselves would never be equal.
    if (call) runCallCommand(command, call, () => this.#calls.latest?.page === call.page);
  }
}

const isTaskbarDark = () => nativeTheme.shouldUseDarkColorsForSystemIntegratedUI;

function describeButtons({
  isMicMuted,
  isMicDisabled,
  isCameraOff,
  isCameraDisabled,
}: ActiveCallState): string {
  // Must hold everything that `#buildThumbarButtons` reads, including the theme for the icons and
  // the language for the tooltips. A value missing here would leave outdated buttons in place when
  // it changes.
  return JSON.stringify([
    isTaskbarDark(),
    getUiLanguage(),
    isMicMuted,
    isMicDisabled,
    isCameraOff,
    isCameraDisabled,
  ]);
}
