import { focusWindow } from "./desktop.ts";
import { nativeWindow } from "./nativeWindow.ts";
import { resolveSwitch, SWITCHES, type Switch } from "./windowLooks.ts";

type Members = Record<`is${Capitalize<Switch>}`, () => boolean> &
  Record<`set${Capitalize<Switch>}`, (value: boolean) => void> &
  Record<Switch, boolean>;

function createMembers(): Members {
  const members = {};
  for (const name of SWITCHES) {
    const get = function (this: object) {
      return nativeWindow(this).looks[name];
    };
    const set = function (this: object, value: boolean) {
      const { looks } = nativeWindow(this);
      looks[name] = resolveSwitch(name, value);
      if (name !== "focusable" || process.platform !== "win32") return;
      // On Windows, Electron also changes the taskbar button and activates another program's window.
      looks.skipTaskbar = !value;
      focusWindow(undefined);
    };
    const capitalized = name[0]!.toUpperCase() + name.slice(1);
    Object.assign(members, { [`is${capitalized}`]: get, [`set${capitalized}`]: set });
    Object.defineProperty(members, name, { get, set, configurable: true, enumerable: true });
  }
  return members as Members;
}

/** Accessors for each entry of `SWITCHES`, such as `isMovable()`, `setMovable()` and `movable`. */
export const windowSwitches = createMembers();
