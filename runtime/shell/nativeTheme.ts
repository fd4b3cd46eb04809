/*
 * Combines the system's theme settings with the source that the application picks, and derives the
 * flags of Electron's `nativeTheme` from them on each read. A change from either side ends in
 * `announce`, which later refreshes the open windows and emits 'updated'.
 */
import { EventEmitter } from "node:events";
import type { NativeTheme } from "electron";
import { openWindows } from "./desktop.ts";
import { emitSafely, withMembers } from "./shellEvents.ts";

type ThemeSource = NativeTheme["themeSource"];

/** What the person chose in the system's settings. */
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
    // Setting the current source again is no change, so no 'updated' follows.
    if (source === themeSource) return;
    themeSource = source;
    announce();
  },
  get shouldUseDarkColors() {
    // An explicit source overrides the system: with "light", a dark system still yields false.
    return themeSource === "system" ? system.dark : themeSource === "dark";
  },
  /** Windows tells its own theme apart from that of applications. */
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

/** After the change, never within it; the pages show it by then. */
function announce(): void {
  // Each change schedules its own run, so two changes in a row emit 'updated' twice.
  setImmediate(() => {
    for (const window of openWindows()) window.refresh();
    emitSafely(nativeTheme, "updated");
  });
}

export const themeControls = {
  set(changes: Partial<typeof system>) {
    // Settings left out keep their values. Unlike the `themeSource` setter, this announces even
    // when nothing differs.
    Object.assign(system, changes);
    announce();
  },
};
