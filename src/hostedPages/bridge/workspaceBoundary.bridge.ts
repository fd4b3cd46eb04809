import { webFrame } from "electron";
import {
  WORKSPACE_CHROME_SCHEME_CHANNEL,
  WORKSPACE_RAIL_CHANNEL,
} from "../../ipc/boundaryMessages.shared.ts";
import { subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import { readLaunchArgument } from "./launchArguments.bridge.ts";

/*
 * The hairline and the rounded corner where the page meets the tab bar and the side bar. They are drawn inside
 * the page, because its view covers everything that the root page draws.
 */

const BOUNDARY_ID = "__zorbel_desktop_workspace_boundary__";
const CORNER_RADIUS = 12;

const WORKSPACE_BOUNDARY_COLORS = {
  light: { surface: "#ebebe8", divider: "#e6e7eb" },
  dark: { surface: "#0b0b0f", divider: "#22232a" },
} as const;

interface BoundaryState {
  readonly scheme: keyof typeof WORKSPACE_BOUNDARY_COLORS;
  readonly isRailBeside: boolean;
}

const toScheme = (value: unknown) => (value === "light" ? "light" : "dark");

/** Sets `cssText`, which unlike a style attribute is not subject to the page's Content Security Policy. */
function createBlock(style: string): HTMLElement {
  const block = document.createElement("div");
  block.style.cssText = style;
  return block;
}

/** Cancels the page's zoom, so that the lines stay one pixel wide. */
function counteractZoom(boundary: HTMLElement): void {
  try {
    boundary.style.zoom = String(1 / (webFrame.getZoomFactor() || 1));
  } catch {
    boundary.style.zoom = "1";
  }
}

function describePieces({ scheme, isRailBeside }: BoundaryState): string[] {
  const { surface, divider } = WORKSPACE_BOUNDARY_COLORS[scheme];
  const [inner, radius] = [`${CORNER_RADIUS - 1}px`, `${CORNER_RADIUS}px`];
  const top = `top: 0; right: 0; left: ${isRailBeside ? radius : 0}; border-top: 1px solid ${divider}`;
  if (!isRailBeside) return [top];
  const stops = `transparent ${inner}, ${divider} ${inner}, ${divider} ${radius}, ${surface} ${radius}`;
  return [
    `top: 0; left: 0; width: ${radius}; height: ${radius};
     background: radial-gradient(circle at 100% 100%, ${stops})`,
    top,
    `top: ${radius}; bottom: 0; left: 0; border-left: 1px solid ${divider}`,
  ];
}

function drawWorkspaceBoundary(state: BoundaryState): void {
  document.getElementById(BOUNDARY_ID)?.remove();
  const boundary = createBlock(
    "position: fixed; inset: 0; z-index: 2147483647; pointer-events: none; user-select: none",
  );
  boundary.id = BOUNDARY_ID;
  boundary.setAttribute("aria-hidden", "true");
  counteractZoom(boundary);
  boundary.append(...describePieces(state).map((style) => createBlock(`position: absolute; ${style}`)));
  // Outside the body, so that the page's layout cannot move it.
  document.documentElement.append(boundary);
}

export function installWorkspaceBoundary(): void {
  let state: BoundaryState = {
    scheme: toScheme(readLaunchArgument("--zorbel-chrome-scheme")),
    isRailBeside: readLaunchArgument("--zorbel-workspace-rail") !== "0",
  };
  function update<Key extends keyof BoundaryState>(key: Key, value: BoundaryState[Key]): void {
    if (state[key] === value) return;
    state = { ...state, [key]: value };
    // A page that has removed the boundary does not get it back.
    if (document.getElementById(BOUNDARY_ID)) drawWorkspaceBoundary(state);
  }

  subscribeToMain(WORKSPACE_CHROME_SCHEME_CHANNEL, (scheme) => update("scheme", toScheme(scheme)));
  subscribeToMain(WORKSPACE_RAIL_CHANNEL, (isBeside) => update("isRailBeside", isBeside !== false));
  window.addEventListener("resize", () => {
    const boundary = document.getElementById(BOUNDARY_ID);
    if (boundary) counteractZoom(boundary);
  });

  const draw = () => drawWorkspaceBoundary(state);
  if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", draw, { once: true });
  else draw();
}
