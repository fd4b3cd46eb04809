/*
 * Fills the top bar once and returns a function that brings it up to date with each new desktop
 * state. Menus, window buttons and tray icons are updated from that state, while the clock runs on
 * its own interval. Clicks change nothing here directly: they call `Screen`, and the bar shows the
 * result when the next state arrives.
 */
import type { Desktop, Screen, ShownTrayIcon, ShownWindow } from "../../automation/desktop.shared.ts";
import { createList, type Entry, element } from "./dom.ts";
import { createMenuBar, showMenu } from "./menus.ts";

/** Creates the top bar of the display: macOS menus, a button for each window, tray icons and a clock. */
export function createPanel(panel: HTMLElement, screen: Screen): (desktop: Desktop) => void {
  const menuBar = createMenuBar((path) => screen.pickMenuItem("application", path));
  const windows = element("div", { className: "windows" });
  const tray = element("div", { className: "tray" });
  const clock = element("time");
  panel.append(menuBar.element, windows, tray, clock);

  const windowList = createList(windows, (window: ShownWindow) => createWindowButton(window, screen));
  const trayList = createList(tray, (icon: ShownTrayIcon) => createTrayButton(icon, screen));
  const showTime = () => {
    clock.textContent = new Date().toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" });
  };
  showTime();
  // The text has no seconds, but checking each second shows a new minute about a second late at
  // most.
  setInterval(showTime, 1000);

  return (desktop) => {
    menuBar.update(desktop.menuBar);
    // `filter` makes a new array, so the in-place `sort` leaves the order of `desktop.windows`
    // alone. Sorting by id keeps the buttons in place when that order changes.
    windowList.update(desktop.windows.filter((window) => window.listed).sort((a, b) => a.id - b.id));
    trayList.update(desktop.trayIcons);
  };
}

function createWindowButton({ id }: ShownWindow, screen: Screen): Entry<ShownWindow> {
  const button = element("button", { type: "button" });
  const thumbar = element("span", { className: "thumbar" });
  let focused = false;
  let shownThumbar = "";
  // The handler reads `focused` at the time of the click, so one listener serves both cases: the
  // focused window is minimized, another one is focused.
  button.addEventListener("click", () =>
    focused ? screen.pressWindowButton(id, "minimize") : screen.focusWindow(id),
  );
  return {
    element: element("span", {}, button, thumbar),
    update(window) {
      focused = window.focused;
      button.textContent = window.title;
      button.ariaPressed = String(focused);
      // Limits progress to the range from 0 to 1: -1 becomes 0 and 2 becomes 1.
      button.style.setProperty("--progress", String(Math.min(Math.max(window.progress, 0), 1)));
      // Rebuilds the buttons only when their description changed, so that other updates keep the
      // elements and their keyboard focus. The first update always builds them, because even an
      // empty list serializes to `[]` and not to the initial value.
      const next = JSON.stringify(window.thumbarButtons);
      if (next === shownThumbar) return;
      shownThumbar = next;
      thumbar.replaceChildren(
        ...window.thumbarButtons.map(({ tooltip, image, isEnabled }, position) => {
          const picture = element("img", { src: image, alt: tooltip });
          const press = () => screen.pressThumbarButton(id, position);
          return element(
            "button",
            { type: "button", title: tooltip, disabled: !isEnabled, onclick: press },
            picture,
          );
        }),
      );
    },
  };
}

function createTrayButton({ id }: ShownTrayIcon, screen: Screen): Entry<ShownTrayIcon> {
  const image = element("img", { alt: "" });
  const button = element("button", { type: "button" }, image);
  // Set by `update` and read by the click handlers, so `update` must run before the button is
  // used.
  let shown: ShownTrayIcon;
  const openMenu = () => {
    const { left, bottom } = button.getBoundingClientRect();
    showMenu(shown.menu, { x: left, y: bottom }, { pick: (path) => screen.pickMenuItem({ tray: id }, path) });
  };
  button.addEventListener("click", () => (shown.opensMenu ? openMenu() : screen.clickTrayIcon(id)));
  // A right click opens the menu even if `opensMenu` is false, as long as the menu has items.
  button.addEventListener("contextmenu", () => shown.menu.length > 0 && openMenu());
  return {
    element: button,
    update(icon) {
      shown = icon;
      image.src = icon.image;
      image.classList.toggle("template", icon.isTemplate);
      button.title = icon.tooltip;
      button.ariaLabel = icon.tooltip || "Tray icon";
    },
  };
}
