/*
 * Exercises the accelerator matcher directly, and menus through `menuControls`, which acts for a
 * user who presses keys, picks items or dismisses a popup. Menus are set through the `electron`
 * import and read back through `menuControls`, so both must reach the same application menu. That
 * menu and the set of windows outlive a single test, so a hook clears them after each one. Several
 * expectations, such as Control for CommandOrControl, hold only outside macOS.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { BaseWindow, type Input, Menu } from "electron";
import { matchesAccelerator } from "./accelerators.ts";
import { menuControls as menus, pressAccelerator } from "./menuControls.ts";

afterEach(() => {
  Menu.setApplicationMenu(null);
  for (const window of BaseWindow.getAllWindows()) window.destroy();
});

/**
 * Builds a key press from a form such as "control-shift-R": the last part is the key and the rest
 * are modifiers. A single letter gets a code such as "KeyR", while other keys reuse their name as
 * the code.
 */
function press(keys: string): Input {
  const parts = keys.split("-");
  const key = parts.pop()!;
  const has = (name: string) => parts.includes(name);
  return {
    type: "keyDown",
    key,
    code: /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : key,
    isAutoRepeat: false,
    isComposing: false,
    shift: has("shift"),
    control: has("control"),
    alt: has("alt"),
    meta: has("meta"),
    location: 0,
    modifiers: parts as Input["modifiers"],
  };
}

test("an accelerator matches only its exact key combination", () => {
  const cases: [string, string, boolean][] = [
    ["CommandOrControl+Q", "control-q", true],
    ["CmdOrCtrl+Shift+R", "control-shift-R", true],
    ["CmdOrCtrl+R", "control-shift-R", false],
    ["Ctrl+Q", "control-alt-q", false],
    ["Ctrl+Q", "q", false],
    ["F11", "F11", true],
    ["CmdOrCtrl+Plus", "control-shift-+", true],
    ["CmdOrCtrl+-", "control--", false],
    ["Alt+Left", "alt-ArrowLeft", true],
    ["Esc", "Escape", true],
  ];
  for (const [accelerator, keys, expected] of cases) {
    // Splitting on "-" cannot yield a minus key, so this case swaps the key in by hand. The press
    // holds no Control, which is why no match is expected.
    const input = keys === "control--" ? { ...press("x"), key: "-" } : press(keys);
    assert.equal(matchesAccelerator(accelerator, input), expected, `${accelerator} by ${keys}`);
  }
});

test("a new window inherits the application menu, and only enabled items handle accelerators", () => {
  const picked: string[] = [];
  const item = (label: string, accelerator: string, enabled = true) => ({
    ...{ label, accelerator, enabled },
    click: (_item: unknown, window: BaseWindow | undefined) => picked.push(`${label} ${window?.id}`),
  });
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      { label: "File", submenu: [item("New", "Ctrl+N"), item("Save", "Ctrl+S", false)] },
    ]),
  );
  const window = new BaseWindow();
  assert.equal(pressAccelerator(window as never, press("control-n")), true);
  // Save has the right keys but is disabled, so the search passes over it and the press counts as
  // unhandled.
  assert.equal(pressAccelerator(window as never, press("control-s")), false);
  assert.equal(pressAccelerator(window as never, press("control-x")), false);
  assert.deepEqual(picked, [`New ${window.id}`]);
  // The application menu is still set here, but outside macOS the lookup uses the window's own
  // menu bar.
  window.setMenu(null);
  assert.equal(pressAccelerator(window as never, press("control-n")), false);
});

test("a popup menu closes on a pick or dismissal, and runs the item's click before its callback", () => {
  const events: string[] = [];
  const window = new BaseWindow({ x: 100, y: 200, width: 300, height: 300 });
  const menu = Menu.buildFromTemplate([
    { id: "cut", label: "Cut", click: () => events.push("cut") },
    { label: "Hidden", visible: false },
    {
      label: "More",
      submenu: [{ label: "Deep", type: "checkbox", click: ({ checked }) => events.push(`deep ${checked}`) }],
    },
  ]);
  menu.on("menu-will-show", () => events.push("shows"));
  menu.on("menu-will-close", () => events.push("closes"));
  const open = () => menu.popup({ window, x: 10, y: 20, callback: () => events.push("callback") });

  open();
  assert.deepEqual(
    menus.readOpen()?.items.map(({ label, path }) => [label, path]),
    [
      ["Cut", [0]],
      ["More", [2]],
    ],
  );
  // The popup offset is added to the window position: 100 + 10 and 200 + 20.
  assert.deepEqual([menus.readOpen()?.x, menus.readOpen()?.y], [110, 220]);
  menus.pick("open", "cut");
  open();
  // The hidden item still takes index 1, so "More" is at 2.
  menus.pick("open", [2, 0]);
  open();
  menus.close();
  // A checkbox flips before its handler runs, hence "deep true".
  const picks = ["shows", "closes", "cut", "callback", "shows", "closes", "deep true", "callback"];
  assert.deepEqual(events, [...picks, "shows", "closes", "callback"]);
  assert.equal(menus.readOpen(), undefined);
});

test("checking a radio item unchecks the others in its group only", () => {
  const radio = (label: string, checked = false) => ({ label, checked, type: "radio" as const });
  const menu = Menu.buildFromTemplate([
    radio("a", true),
    radio("b"),
    { type: "separator" },
    radio("c", true),
  ]);
  Menu.setApplicationMenu(menu);
  // The separator splits the radio items into two runs, so "c" keeps its check.
  menus.pick("application", "b");
  assert.deepEqual(
    menu.items.map(({ checked }) => checked),
    [false, true, false, true],
  );
});

test("roles supply a label, accelerator and action, and unsupported roles throw", async () => {
  const window = new BaseWindow();
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([{ role: "windowMenu" }, { role: "editMenu", label: "Bearbeiten" }]),
  );
  const [windowMenu, editMenu] = menus.read("application");
  assert.deepEqual(
    windowMenu?.items.map(({ label }) => label),
    ["Minimize", "Zoom", "Close"],
  );
  assert.equal(editMenu?.label, "Bearbeiten");
  assert.equal(editMenu?.items[0]?.accelerator, "CommandOrControl+Z");
  // The pick hands the focused window to the role's action.
  menus.pick("application", "Minimize");
  assert.equal(window.isMinimized(), true);
  assert.throws(
    () => Menu.buildFromTemplate([{ role: "shareMenu" }]),
    /shareMenu.* not part of the stand-in/,
  );
});
