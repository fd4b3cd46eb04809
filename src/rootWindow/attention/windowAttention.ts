import type { BrowserWindow } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";

/** Calls `onChange` whenever the user may have begun or ceased to look at the window. */
export function watchWindowAttention(window: BrowserWindow, onChange: () => void): Undo {
  const events = listenTo(window);
  events.on("focus", onChange);
  events.on("blur", onChange);
  events.on("show", onChange);
  events.on("hide", onChange);
  events.on("minimize", onChange);
  events.on("restore", onChange);
  return events.stop;
}
