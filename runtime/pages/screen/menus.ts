/*
 * Draws popup menus and menu bars from menu entries and reports a choice as the path of the picked
 * entry. At most one popup is open at a time, tracked by a function shared across the module that
 * closes it. DOM focus doubles as the selection: hovering and arrow keys both move it, so mouse
 * and keyboard can be mixed. A bar button opens its popup through the same function as other
 * callers.
 */
import type { MenuEntry } from "../../automation/desktop.shared.ts";
import { element } from "./dom.ts";

type Pick = (path: readonly number[]) => void;

interface MenuCallbacks {
  readonly pick: Pick;
  /** Called when the user closes the menu without picking an item. */
  readonly dismissed?: () => void;
  /**
   * Called on every close, whatever the cause, and before `pick` or `dismissed`.
   */
  readonly closed?: () => void;
}

/** Leaves out separators, headers and disabled items. */
const CHOOSABLE = "li[aria-disabled=false]:not(.header)";

/**
 * Set exactly while a popup is open. Keyboard forwarding checks it through `isMenuOpen` to leave
 * the focus alone.
 */
let closeOpenMenu: (() => void) | undefined;

export const isMenuOpen = () => closeOpenMenu !== undefined;

/** Opens a menu at this point, shifted if needed to fit on screen. Returns a function that closes it. */
export function showMenu(
  items: readonly MenuEntry[],
  at: { x: number; y: number },
  { pick, dismissed, closed }: MenuCallbacks,
): () => void {
  // Must come before the focus is read: closing the old menu gives the focus back, so the new one
  // does not remember an element that is about to be removed.
  closeOpenMenu?.();
  const previousFocus = document.activeElement as HTMLElement | null;
  const menu = createMenu(items, (path) => {
    close();
    pick(path);
  });
  document.body.append(menu);
  keepInside(menu, at.x, at.y);
  menu.focus();

  // Serves as the "already closed" flag and also removes the listener on the document.
  const ended = new AbortController();
  function close(): void {
    // Without this check, calling an old close function again would clear `closeOpenMenu` while a
    // newer menu is open.
    if (ended.signal.aborted) return;
    ended.abort();
    menu.remove();
    closeOpenMenu = undefined;
    previousFocus?.focus({ preventScroll: true });
    closed?.();
  }
  function dismiss(): void {
    close();
    dismissed?.();
  }
  // Listens in the capture phase, so it sees the press before the pressed element's own handlers
  // do.
  const outside = (event: Event) => !menu.contains(event.target as Node) && dismiss();
  document.addEventListener("pointerdown", outside, { capture: true, signal: ended.signal });
  // `moveInMenu` lets Escape bubble, so pressing it in a submenu closes the whole menu.
  menu.addEventListener("keydown", (event) => event.key === "Escape" && dismiss());
  closeOpenMenu = close;
  return close;
}

/**
 * Needs the menu in the document to measure it. With a body 1000 wide, a menu 200 wide asked for
 * at x = 900 lands at 796. A menu larger than the body starts at 0.
 */
function keepInside(menu: HTMLElement, x: number, y: number): void {
  const { width, height } = menu.getBoundingClientRect();
  const { clientWidth, clientHeight } = document.body;
  menu.style.left = `${Math.max(0, Math.min(x, clientWidth - width - 4))}px`;
  menu.style.top = `${Math.max(0, Math.min(y, clientHeight - height - 4))}px`;
}

function createMenu(items: readonly MenuEntry[], onPick: Pick): HTMLElement {
  const menu = element("menu", { className: "menu", role: "menu", tabIndex: -1 });
  for (const item of items) menu.append(createItem(item, onPick));
  menu.addEventListener("keydown", (event) => moveInMenu(menu, event));
  return menu;
}

function createItem(item: MenuEntry, onPick: Pick): HTMLElement {
  if (item.type === "separator") return element("li", { className: "separator", role: "separator" });
  const label = element("span", { className: "label", textContent: withoutAccessKey(item.label) });
  const accelerator = element("kbd", { textContent: describeAccelerator(item.accelerator) });
  const entry = element("li", { className: item.type, tabIndex: -1 }, label, accelerator);
  entry.role = { checkbox: "menuitemcheckbox", radio: "menuitemradio" }[item.type as string] ?? "menuitem";
  entry.ariaDisabled = String(!item.enabled);
  if (item.type === "checkbox" || item.type === "radio") entry.ariaChecked = String(item.checked);
  entry.addEventListener("pointerenter", () => entry.focus({ preventScroll: true }));

  if (item.type === "submenu") {
    const submenu = createMenu(item.items, onPick);
    entry.append(submenu);
    entry.ariaHasPopup = "menu";
    // Placed when focus enters, so that the current position of the entry counts.
    entry.addEventListener("focusin", () => keepBeside(entry, submenu));
  } else if (item.enabled && item.type !== "header") {
    entry.addEventListener("click", () => onPick(item.path));
  }
  return entry;
}

/**
 * `top` is an offset from the entry. With a body 800 high, an entry at 700 and a submenu 200 high,
 * it becomes -104, so the submenu ends at 796.
 */
function keepBeside(entry: HTMLElement, submenu: HTMLElement): void {
  const { right, top } = entry.getBoundingClientRect();
  submenu.classList.toggle("to-the-left", right + submenu.offsetWidth > document.body.clientWidth);
  submenu.style.top = `${Math.min(-5, document.body.clientHeight - top - submenu.offsetHeight - 4)}px`;
}

/**
 * Each nested menu has this listener, and the innermost one gets the key first. Keys it does not
 * handle bubble to the menu around it.
 */
function moveInMenu(menu: HTMLElement, event: KeyboardEvent): void {
  const entries = [...menu.querySelectorAll<HTMLElement>(`:scope > ${CHOOSABLE}`)];
  // An entry also counts as current while the focus is inside its submenu. The result is -1 when
  // the menu itself has the focus.
  const current = entries.findIndex((entry) => entry.contains(document.activeElement));
  const submenu = entries[current]?.querySelector<HTMLElement>(":scope > menu");
  // With three entries, Down from 2 wraps to 0 and Up from 0 wraps to 2. From -1, Down picks the
  // first and Up the last.
  const target = {
    ArrowDown: entries[(current + 1) % entries.length],
    ArrowUp: entries[(current <= 0 ? entries.length : current) - 1],
    ArrowRight: submenu?.querySelector<HTMLElement>(CHOOSABLE),
    ArrowLeft: menu.parentElement?.closest("li"),
  }[event.key];
  if (event.key === "Enter" || event.key === " ") entries[current]?.click();
  else if (!target) return;
  target?.focus();
  event.preventDefault();
  // Keeps the outer menus from acting on the same key.
  event.stopPropagation();
}

/** Creates the menu bar of a window, or of the display on macOS. */
export function createMenuBar(onPick: Pick): {
  element: HTMLElement;
  update(items: readonly MenuEntry[]): void;
} {
  const bar = element("nav", { className: "menu-bar", role: "menubar" });
  let shown = "";
  return {
    element: bar,
    update(items) {
      const next = JSON.stringify(items);
      // Rebuilding the bar would discard the button that is marked as expanded, so equal items
      // leave it untouched.
      if (next === shown) return;
      shown = next;
      bar.replaceChildren(...items.map((item) => createBarItem(item, onPick)));
    },
  };
}

function createBarItem(item: MenuEntry, onPick: Pick): HTMLElement {
  const button = element("button", {
    type: "button",
    textContent: withoutAccessKey(item.label),
    role: "menuitem",
  });
  const open = () => {
    // Hovering over the button whose menu is already open must not open it again.
    if (button.ariaExpanded === "true") return;
    const { left, bottom } = button.getBoundingClientRect();
    button.ariaExpanded = "true";
    const closed = () => {
      button.ariaExpanded = "false";
    };
    showMenu(item.items, { x: left, y: bottom }, { pick: onPick, closed });
  };
  button.addEventListener("pointerdown", open);
  // The press would give the button the focus that the menu has just taken.
  button.addEventListener("mousedown", (event) => event.preventDefault());
  // While one menu is open, hovering over another item of the bar opens its menu.
  button.addEventListener("pointerenter", () => {
    if (button.parentElement?.querySelector("[aria-expanded=true]")) open();
  });
  return button;
}

/**
 * "&File" becomes "File", and a doubled ampersand yields one: "Save && Quit" becomes "Save &
 * Quit".
 */
export function withoutAccessKey(label: string): string {
  return label.replace(/&(.)/g, "$1");
}

const MAC_SYMBOLS: Readonly<Record<string, string>> = {
  CmdOrCtrl: "⌘",
  CommandOrControl: "⌘",
  Command: "⌘",
  Cmd: "⌘",
  Control: "⌃",
  Ctrl: "⌃",
  Alt: "⌥",
  Option: "⌥",
  Shift: "⇧",
  Plus: "+",
};

/**
 * "CmdOrCtrl+Shift+S" becomes "⌘⇧S" on macOS and "Ctrl+Shift+S" elsewhere. An empty accelerator
 * stays empty.
 */
function describeAccelerator(accelerator: string): string {
  const keys = accelerator.split("+");
  if (document.documentElement.dataset.platform === "darwin")
    return keys.map((key) => MAC_SYMBOLS[key] ?? key).join("");
  return keys.map((key) => key.replace(/^(CmdOrCtrl|CommandOrControl|Control)$/, "Ctrl")).join("+");
}
