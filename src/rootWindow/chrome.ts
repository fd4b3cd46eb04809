import { type BrowserWindow, type BrowserWindowConstructorOptions, nativeTheme } from "electron";

const CHROME_SURFACE_COLOR = "#0b0b0f";
const CHROME_SURFACE_COLOR_LIGHT = "#ebebe8";

/** The bar that the root page draws at its top; the caption buttons of Windows lie in it. */
export function getChromeBarHeight(): number {
  return process.platform === "win32" ? 40 : 38;
}

export function getRootWindowBackgroundColor(): string {
  return nativeTheme.shouldUseDarkColors ? CHROME_SURFACE_COLOR : CHROME_SURFACE_COLOR_LIGHT;
}

function getCaptionButtonOverlay(): { color: string; symbolColor: string; height: number } {
  return {
    color: getRootWindowBackgroundColor(),
    symbolColor: nativeTheme.shouldUseDarkColors ? "#ffffff" : "#1c1d22",
    height: getChromeBarHeight(),
  };
}

export function getPlatformTitleBarOptions(): BrowserWindowConstructorOptions {
  if (process.platform === "darwin") {
    return { titleBarStyle: "hidden", trafficLightPosition: { x: 12, y: 12 } };
  }
  if (process.platform === "win32") {
    return { titleBarStyle: "hidden", titleBarOverlay: getCaptionButtonOverlay() };
  }
  return {};
}

/** Keeps what the system draws around the page in the page's colours. Returns the undo. */
export function followSystemTheme(window: BrowserWindow): () => void {
  const apply = () => {
    window.setBackgroundColor(getRootWindowBackgroundColor());
    if (process.platform === "win32") window.setTitleBarOverlay(getCaptionButtonOverlay());
  };
  nativeTheme.on("updated", apply);
  return () => nativeTheme.removeListener("updated", apply);
}
