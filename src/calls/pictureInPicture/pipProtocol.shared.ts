/* Names shared by the main process, the bridge script and the window's chrome. */

export const PIP_WINDOW_URL = "about:blank";

/** Tells the bridge script that it runs in a picture-in-picture window. */
export const PIP_BRIDGE_ARGUMENT = "--zorbel-document-pip-window";

export type PipLayout = "horizontal" | "vertical";

interface Size {
  readonly width: number;
  readonly height: number;
}

export const PIP_LAYOUT_SIZES: Readonly<Record<PipLayout, Size>> = {
  horizontal: { width: 460, height: 300 },
  vertical: { width: 320, height: 460 },
};

/** The user can't make the window smaller than this. */
export const PIP_MIN_SIZE: Size = { width: 320, height: 228 };

export function getPipLayout({ width, height }: Size): PipLayout {
  return height > width ? "vertical" : "horizontal";
}

export function getOtherPipLayout(layout: PipLayout): PipLayout {
  return layout === "vertical" ? "horizontal" : "vertical";
}

/** The settings of the script in pages/pipChrome/. */
export interface PipChromeOptions {
  readonly styles: string;
  readonly canMinimize: boolean;
  readonly isOpaque: boolean;
  readonly labels: Readonly<
    Record<
      | "toolbar"
      | "drag"
      | "minimize"
      | "layout"
      | "expand"
      | "resize"
      | "switchToVertical"
      | "switchToHorizontal",
      string
    >
  >;
}
