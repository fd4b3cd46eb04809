import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { BaseWindow, screen } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { freshModules } from "../../testing/freshModules.ts";
import type { FakeWebContents } from "../../testing/testElectron.ts";
import { mockProcess } from "../../testing/testProcess.ts";
import type { NativeCardState } from "./nativeCardProtocol.shared.ts";
import type { NativeCardSpec } from "./nativeCards.ts";

type CardWindow = BaseWindow & { readonly webContents: FakeWebContents };

async function load(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const load = freshModules(import.meta.url, {
    electron: import.meta.resolve("../../testing/testElectron.ts"),
  });
  const cards = await load<typeof import("./nativeCards.ts")>("./nativeCards.ts");
  const { claimTerminalAction } = await load<typeof import("../../lifecycle/terminalAction.ts")>(
    "../../lifecycle/terminalAction.ts",
  );
  t.after(cards.closeAllNativeCards);
  const outcomes: string[] = [];
  let state: NativeCardState | undefined;
  const getWindow = () => BaseWindow.getAllWindows().at(-1) as CardWindow | undefined;

  return {
    cards,
    claimTerminalAction,
    outcomes,
    getWindow,
    tick: (ms: number) => t.mock.timers.tick(ms),
    /** The titles that the page shows. */
    readTitles: () => state?.cards.map(({ title }) => title),
    show: (title: string, spec: Partial<NativeCardSpec> = {}) =>
      cards.showNativeCard({
        kind: "info",
        title,
        subtitle: "",
        primaryLabel: "OK",
        onAction: (outcome) => outcomes.push(`${title}: ${outcome}`),
        ...spec,
      }),
    /** Simulates a message from the page. */
    receive(name: string, ...args: unknown[]): void {
      const page = getWindow()!.webContents;
      Object.assign(page, { send: (_channel: string, sent: NativeCardState) => (state = sent) });
      Object.assign(page.mainFrame, { processId: 1, frameToken: "main" });
      page.ipc.emit(`native-card/${name}`, { sender: page, senderFrame: page.mainFrame }, ...args);
    },
  };
}

test("stacks the cards oldest first and reports one outcome for each", async (t) => {
  const { cards, show, receive, readTitles, outcomes, tick } = await load(t);
  const first = show("first", { expiresAt: Date.now() + 100 });
  const second = show("second", {
    onAction() {
      outcomes.push(`second is open: ${second.isOpen}`);
      throw new Error("must not affect the other cards");
    },
  });
  const third = show("third");
  receive("ready");
  assert.deepEqual(readTitles(), ["first", "second", "third"]);

  receive("action", first.id, "primary");
  receive("action", first.id, "secondary");
  tick(100);
  receive("action", second.id, "dismiss");
  third.close();
  third.close();
  assert.deepEqual(outcomes, ["first: primary", "second is open: false"]);

  show("overdue", { expiresAt: 1 });
  const shortcut = show("shortcut");
  tick(0);
  cards.actOnNativeCard(shortcut.id, "secondary");
  show("closed at quit", { expiresAt: Date.now() + 100 });
  cards.closeAllNativeCards();
  tick(100);
  assert.deepEqual(outcomes.slice(2), ["overdue: dismiss", "shortcut: secondary"]);
});

test("shows the window once the page knows its height, without leaving the work area", async (t) => {
  const { show, receive, getWindow } = await load(t);
  const card = show("card");
  receive("ready");
  const window = getWindow()!;
  assert.equal(window.isVisible(), false);
  receive("resize", 180);
  const { workArea } = controls.displays.list()[0]!;
  const right = workArea.x + workArea.width;
  assert.deepEqual(window.getBounds(), { x: right - 356, y: workArea.y + 12, width: 344, height: 180 });
  assert.deepEqual([window.isVisible(), window.isFocused()], [true, false]);
  receive("resize", 2000);
  assert.equal(window.getBounds().height, workArea.height - 24);

  card.close();
  assert.equal(window.isVisible(), false);
  receive("resize", 40);
  assert.equal(window.isVisible(), false);
});

test("moves to another display if its own is unplugged while a Mac's screen is locked", async (t) => {
  mockProcess(t, { platform: "darwin" });
  const { show, receive, getWindow } = await load(t);
  const projector = controls.displays.add({ bounds: { x: 1920, y: 0, width: 1280, height: 800 } });
  const cursor = t.mock.method(screen, "getCursorScreenPoint", () => ({ x: 2000, y: 100 }));
  show("card");
  receive("ready");
  receive("resize", 180);
  const window = getWindow()!;
  assert.ok(window.getBounds().x > 1920);

  cursor.mock.restore();
  controls.windows.setCovered(window.id, true);
  controls.displays.remove(projector.id);
  assert.ok(window.getBounds().x < 1920);
});

test("keeps the hidden window for 45 seconds after the last card", async (t) => {
  const { show, receive, getWindow, tick } = await load(t);
  show("first").close();
  receive("ready");
  const window = getWindow()!;
  tick(44_999);
  const second = show("second");
  tick(45_000);
  assert.equal(getWindow(), window);
  second.close();
  tick(45_000);
  assert.equal(getWindow(), undefined);
});

test("reports every card as unavailable if the page does not become ready, then starts afresh", async (t) => {
  const { show, receive, readTitles, outcomes, getWindow, tick } = await load(t);
  show("first", {
    onAction(outcome) {
      outcomes.push(`first: ${outcome}`);
      show("again");
    },
  });
  show("second");
  const window = getWindow()!;
  tick(4000);
  assert.deepEqual(outcomes, ["first: unavailable", "second: unavailable"]);
  assert.ok(window.isDestroyed());
  receive("ready");
  assert.deepEqual(readTitles(), ["again"]);
});

test("opens a card's menu at the given point, and leaves the card open", async (t) => {
  const { show, receive, readTitles, outcomes, claimTerminalAction } = await load(t);
  const chosen = t.mock.fn();
  const withMenu = show("menu", { buildMenu: () => [{ label: "Later", click: chosen }] });
  const broken = show("broken menu", {
    buildMenu() {
      throw new Error("no menu");
    },
  });
  receive("ready");
  receive("open-menu", broken.id, { x: 10, y: 20 });
  assert.equal(controls.menus.readOpen(), undefined);
  receive("open-menu", withMenu.id, { x: 10, y: 20 });
  controls.menus.pick("open", "Later");
  assert.equal(chosen.mock.callCount(), 1);
  assert.deepEqual(readTitles(), ["menu", "broken menu"]);

  claimTerminalAction("quit");
  receive("open-menu", withMenu.id, { x: 10, y: 20 });
  assert.deepEqual(outcomes, ["menu: dismiss"]);
});

test("closes a card's menu when the user clicks elsewhere, and with its card", async (t) => {
  mockProcess(t, { platform: "win32" });
  const { show, receive, getWindow } = await load(t);
  const root = new BaseWindow();
  t.after(() => root.destroy());
  const card = show("menu", { buildMenu: () => [{ label: "Settings", click: () => root.focus() }] });
  const openMenu = () => {
    receive("open-menu", card.id, { x: 10, y: 20 });
    assert.deepEqual(controls.menus.readOpen()?.items.length, 1);
    assert.ok(controls.windows.list().find(({ id }) => id === window.id)!.looks.skipTaskbar);
  };
  receive("ready");
  receive("resize", 180);
  const window = getWindow()!;

  openMenu();
  root.focus();
  assert.equal(controls.menus.readOpen(), undefined);
  assert.deepEqual([window.isFocusable(), root.isFocused()], [false, true]);

  openMenu();
  controls.menus.pick("open", "Settings");
  assert.ok(root.isFocused());

  openMenu();
  card.close();
  assert.equal(controls.menus.readOpen(), undefined);
});

test("dismisses a card that is requested during a shutdown, after returning its handle", async (t) => {
  const { show, outcomes, getWindow, claimTerminalAction } = await load(t);
  claimTerminalAction("quit");
  const card = show("late");
  assert.deepEqual([card.isOpen, outcomes], [false, []]);
  await Promise.resolve();
  assert.deepEqual([outcomes, getWindow()], [["late: dismiss"], undefined]);
});
