/*
 * Builds a style sheet from constants shared with the main process, and keeps it adopted by the
 * document while the calling component is mounted. The caller's flag decides the ground of the
 * chrome, while the Windows backdrop check decides the ground of the sign-in screens and whether
 * the opaque fallbacks are included.
 */
import { useLayoutEffect } from "react";
import {
  APP_SURFACE_CORNER_RADIUS,
  CHROME_BAR_HEIGHT,
  SIDEBAR_RAIL_WIDTH,
  SIDEBAR_TOGGLE_DURATION_MS,
  SIDEBAR_TOGGLE_EASING,
  supportsWindowsBackdropMaterial,
} from "../../rootWindow/chromeBar.shared.ts";

const hasWindowsBackdrop = () =>
  supportsWindowsBackdropMaterial(desktopProcess.platform, desktopProcess.env.ZORBEL_SYSTEM_VERSION ?? "");

/** True if the OS draws a material behind the window, which the page must not paint over. */
export function isWindowSeeThrough(isTransparentWindowEnabled: boolean): boolean {
  // The user's setting counts only on macOS. Elsewhere only the backdrop check matters.
  return desktopProcess.platform === "darwin" ? isTransparentWindowEnabled : hasWindowsBackdrop();
}

/**
 * Must come after the first `:root` rule in the sheet: the rule in the media query has the same
 * specificity and wins only by its order.
 */
const OPAQUE_GROUNDS_ON_REQUEST = /* css */ `
  @media (prefers-reduced-transparency: reduce), (forced-colors: active) {
    :root { --chrome-ground: var(--surface); --auth-ground: var(--surface); }
  }
  /* The main process turns the material off while the page's colour scheme differs from the OS's. */
  :root[data-color-scheme] { --chrome-ground: var(--surface); --auth-ground: var(--surface); }`;

/** Publishes the geometry that the page shares with the main process, and the window's ground colours. */
function buildGlobalStyleSheet(isSeeThrough: boolean): string {
  const ground = (isTransparent: boolean) => (isTransparent ? "transparent" : "var(--surface)");
  return /* css */ `
    :root {
      --chrome-bar-height: ${CHROME_BAR_HEIGHT}px;
      --sidebar-rail-width: ${SIDEBAR_RAIL_WIDTH}px;
      --sidebar-toggle-motion: ${SIDEBAR_TOGGLE_DURATION_MS}ms ${SIDEBAR_TOGGLE_EASING};
      --app-surface-corner-radius: ${APP_SURFACE_CORNER_RADIUS}px;
      --chrome-ground: ${ground(isSeeThrough)};
      --auth-ground: ${ground(hasWindowsBackdrop())};
    }
    ${hasWindowsBackdrop() ? OPAQUE_GROUNDS_ON_REQUEST : ""}
    :focus:not(:focus-visible) { outline: none; }
    html, body, #root { background: var(--chrome-ground); }
    body { font-size: 0.875rem; line-height: 1.25rem; }`;
}

export function useGlobalStyleSheet(isSeeThrough: boolean): void {
  // A layout effect runs before the browser paints, so the page is not drawn first without its
  // variables.
  useLayoutEffect(() => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(buildGlobalStyleSheet(isSeeThrough));
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
    return () => {
      // Removes this sheet by identity and leaves those that other code has adopted. When the flag
      // changes, this runs before the new sheet is added.
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet);
    };
  }, [isSeeThrough]);
}
