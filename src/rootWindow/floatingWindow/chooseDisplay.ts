import { type Display, screen } from "electron";

/** Returns the display with this id while it is connected, or else the one that the pointer is on. */
export function chooseDisplay(displayId: number | undefined): Display {
  return (
    screen.getAllDisplays().find(({ id }) => id === displayId) ??
    screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
  );
}
