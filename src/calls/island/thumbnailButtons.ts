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

const NO_BUTTONS = "";

/** Controls the latest call from the root window's thumbnail in the Windows taskbar. */
export class ThumbnailButtons {
  readonly #calls: LiveCalls;
  readonly #window: BrowserWindow;
  readonly #unsubscribe: Undo;
  /** The state that the current buttons show. Undefined if they must be set again. */
  #shown: string | undefined = NO_BUTTONS;

  constructor(calls: LiveCalls, window: BrowserWindow) {
    this.#calls = calls;
    this.#window = window;
    const theme = listenTo(nativeTheme);
    theme.on("updated", () => this.#update());
    this.#unsubscribe = combineUndos(
      theme.stop,
      watchWindowAttention(window, () => this.#update()),
    );
  }

  callChanged(): void {
    this.#update();
  }

  tearDown(): void {
    this.#unsubscribe();
    if (this.#shown !== NO_BUTTONS && !this.#window.isDestroyed()) this.#window.setThumbarButtons([]);
    this.#shown = NO_BUTTONS;
  }

  #update(): void {
    if (this.#window.isDestroyed()) return;
    const call = this.#calls.latest?.state;
    if (isWindowHidden(this.#window)) {
      // Windows drops the buttons together with the window's place in the taskbar.
      if (call) this.#shown = undefined;
      return;
    }
    const next = call ? describeButtons(call) : NO_BUTTONS;
    if (next === this.#shown) return;
    const isApplied = this.#window.setThumbarButtons(call ? this.#createButtons(call) : []);
    this.#shown = isApplied ? next : undefined;
  }

  #createButtons({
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
  return JSON.stringify([
    isTaskbarDark(),
    getUiLanguage(),
    isMicMuted,
    isMicDisabled,
    isCameraOff,
    isCameraDisabled,
  ]);
}
