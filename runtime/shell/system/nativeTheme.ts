/*
 * Simulates the OS appearance and the application's own theme override behind Electron's
 * `nativeTheme`. The getters compute their answers from the shared `system` record and
 * `themeSource` on each read, so nothing is cached. A change from either side, the `themeSource`
 * setter or `themeControls.set`, ends in `scheduleUpdate`, which refreshes the open windows in a
 * later turn of the event loop.
 */
import { EventEmitter } from "node:events";
import type { NativeTheme } from "electron";
import { emitSafely, withMembers } from "../shellEvents.ts";
import { openWindows } from "../windows/desktop.ts";

type ThemeSource = NativeTheme["themeSource"];

/** The simulated OS appearance settings. */
const system = {
  dark: false,
  highContrast: false,
  forcedColors: false,
  invertedColors: false,
  reducedTransparency: false,
  differentiateWithoutColor: false,
};

let themeSource: ThemeSource = "system";

const members = {
  get themeSource() {
    return themeSource;
  },
  set themeSource(source: ThemeSource) {
    if (!["system", "light", "dark"].includes(source))
      throw new TypeError(`Invalid theme source "${source}"`);
    // Without this check, an 'updated' listener that assigns the current source again would
    // schedule update after update.
    if (source === themeSource) return;
    themeSource = source;
    scheduleUpdate();
  },
  get shouldUseDarkColors() {
    // An explicit source wins over the OS: with `system.dark` true and the source "light", this is
    // false.
    return themeSource === "system" ? system.dark : themeSource === "dark";
  },
  /** Windows has separate theme settings for the system UI and for applications. */
  get shouldUseDarkColorsForSystemIntegratedUI(): boolean {
    return process.platform === "win32" ? system.dark : nativeTheme.shouldUseDarkColors;
  },
  get shouldUseHighContrastColors() {
    return system.highContrast;
  },
  get shouldUseInvertedColorScheme() {
    return system.invertedColors;
  },
  get shouldDifferentiateWithoutColor() {
    return system.differentiateWithoutColor;
  },
  get inForcedColorsMode() {
    return system.forcedColors;
  },
  get prefersReducedTransparency() {
    return system.reducedTransparency;
  },
};

export const nativeTheme = withMembers(new EventEmitter(), members) satisfies NativeTheme;

/** Emits 'updated' asynchronously, after pushing the new theme to the pages. */
function scheduleUpdate(): void {
  // Changes are not merged: two in the same turn run this twice, and both runs see the final
  // state.
  setImmediate(() => {
    for (const window of openWindows()) window.refresh();
    emitSafely(nativeTheme, "updated");
  });
}

export const themeControls = {
  set(changes: Partial<typeof system>) {
    Object.assign(system, changes);
    scheduleUpdate();
  },
};
