/*
 * Runs the page that shows the simulated desktop in a browser. `connect` opens a WebSocket to the
 * application and obtains its `Screen`; in return the page passes a `Viewer` to `watch`, through
 * which the application delivers desktop states and page pictures. User input travels the other
 * way, as calls on `Screen`. The `picture` query parameter decides at load time between the
 * interactive desktop and a still one for screenshots.
 */
import type {
  Desktop,
  Screen,
  ShownMessageBox,
  ShownNotification,
  ShownWindow,
  Size,
  Viewer,
} from "../../automation/desktop.shared.ts";
import { createCalls } from "../../automation/rpc.shared.ts";
import { createList, place } from "./dom.ts";
import { followPointer, forwardKeyboard } from "./inputForwarding.ts";
import { showMenu } from "./menus.ts";
import { createMessageBox } from "./messageBoxElements.ts";
import { createNotification } from "./notifications.ts";
import { createPanel } from "./panel.ts";
import { createWindowFrame } from "./windowFrame.ts";

const RECONNECT_INTERVAL_MS = 500;

const findElement = (id: string) => document.getElementById(id)!;

async function connect(): Promise<Screen> {
  // `https` turns into `wss`, because only the `http` part is replaced and the `s` stays.
  // Resolving "." drops the query, so both modes connect to the same address.
  const socket = new WebSocket(new URL(".", location.href.replace(/^http/, "ws")));
  // Without this, binary messages arrive as `Blob`, whose bytes can only be read asynchronously.
  socket.binaryType = "arraybuffer";
  const calls = createCalls((message) => socket.send(message));
  socket.addEventListener("message", ({ data }: MessageEvent<string | ArrayBuffer>) => {
    calls.receive(typeof data === "string" ? data : new Uint8Array(data));
  });
  // A socket that fails to open fires `close` too, so the page also starts polling in that case.
  socket.addEventListener("close", () => {
    calls.close("The application has exited");
    document.body.className = "exited";
    setInterval(reloadAfterRestart, RECONNECT_INTERVAL_MS);
  });
  // `socket.send` throws while the socket is still connecting, so the first call has to wait.
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  const { screen } = await calls.open<{ screen: Screen }>();
  return screen;
}

/** A restarted application has the same URL. */
async function reloadAfterRestart(): Promise<void> {
  // While nothing answers, `fetch` rejects and the next interval tries again. An error status does
  // not reload either, so the page is not replaced by an error response.
  const answer = await fetch(location.href).catch(() => undefined);
  if (answer?.ok) location.reload();
}

function createViewer(screen: Screen): Viewer {
  const showPanel = createPanel(findElement("panel"), screen);
  const createFrame = (window: ShownWindow) => createWindowFrame(window, screen);
  const windows = createList(findElement("windows"), createFrame);
  const topWindows = createList(findElement("top-windows"), createFrame);
  const messageBoxes = createList(findElement("message-boxes"), (box: ShownMessageBox) =>
    createMessageBox(box, screen),
  );
  const notifications = createList(findElement("notifications"), (notification: ShownNotification) =>
    createNotification(notification, screen),
  );
  const showOpenMenu = createMenuOpener(screen);

  return {
    showDesktop(desktop) {
      document.title = desktop.application;
      document.documentElement.dataset.platform = desktop.platform;
      place(document.body, { x: 0, y: 0, ...desktop.display });
      document.documentElement.toggleAttribute("data-dark", desktop.dark);
      showPanel(desktop);
      // Minimized windows get no frame, but the panel has received the full list above and can
      // still offer a button to restore them. The two lists below split the rest, so a window is
      // in one of them at most.
      const shown = desktop.windows.filter((window) => window.state !== "minimized");
      windows.update(shown.filter((window) => !window.coversPanel));
      topWindows.update(shown.filter((window) => window.coversPanel));
      messageBoxes.update(desktop.messageBoxes);
      notifications.update(desktop.notifications);
      showOpenMenu(desktop.openMenu);
    },
    // A picture can arrive for a window or page that has no element, for example after minimizing.
    // The optional chain then drops it.
    showPicture: (window, page, picture: Uint8Array<ArrayBuffer>) =>
      (windows.get(window) ?? topWindows.get(window))?.getPage(page)?.showPicture(picture),
  };
}

/** Returns a function that shows or closes the menu opened by the application with `menu.popup()`. */
function createMenuOpener(screen: Screen): (menu: Desktop["openMenu"]) => void {
  let shown: string | undefined;
  let close: (() => void) | undefined;
  return (menu) => {
    // Desktop states also arrive while a menu is open, and comparing the text keeps an unchanged
    // menu from being closed and reopened. Without a menu, `JSON.stringify(undefined)` gives
    // `undefined`, which equals the initial `shown`, so nothing happens.
    const next = JSON.stringify(menu);
    if (next === shown) return;
    shown = next;
    close?.();
    const pick = (path: readonly number[]) => screen.pickMenuItem("open", path);
    close = menu && showMenu(menu.items, menu, { pick, dismissed: screen.closeMenu });
  };
}

function fitDisplay(screen: Screen): void {
  screen.changeDisplay({ width: innerWidth, height: innerHeight, scaleFactor: devicePixelRatio });
}

async function showDesktop(): Promise<void> {
  const screen = await connect();
  document.body.className = "desktop";
  fitDisplay(screen);
  addEventListener("resize", () => fitDisplay(screen));
  forwardKeyboard(screen);
  followPointer(screen);
  // Suppress the browser's context menu, because the application shows its own.
  addEventListener("contextmenu", (event) => event.preventDefault());
  await screen.watch(createViewer(screen));
}

/** Screenshot mode, with animations disabled. Resolves with the size to capture once everything is drawn. */
async function showPicture(window: string): Promise<Size> {
  const screen = await connect();
  document.body.className = window === "" ? "desktop still" : "single-window still";
  // An empty name is passed on as `undefined`, in line with the class above and the size below,
  // which then cover the whole desktop.
  await screen.watch(createViewer(screen), window || undefined);
  return window === "" ? document.body.getBoundingClientRect().toJSON() : moveIntoCorner();
}

/**
 * Moves the window, with any message boxes and menus that extend past it, to the top left corner. Returns
 * their combined size.
 */
function moveIntoCorner(): Size {
  const parts = [...document.querySelectorAll(".frame, .content, .message-box, .menu")];
  // Elements that are not displayed report a rectangle of zeros. Keeping them would pull `left`
  // and `top` to 0.
  const areas = parts.map((part) => part.getBoundingClientRect()).filter(({ width }) => width > 0);
  const left = Math.min(...areas.map((area) => area.left));
  const top = Math.min(...areas.map((area) => area.top));
  // The areas were measured before this shift, so the size below uses the old coordinates. A
  // window from x 200 to 600.5 moves by -200px and yields a width of 401, rounded up so that no
  // partial pixel is cut off.
  document.body.style.translate = `${-left}px ${-top}px`;
  return {
    width: Math.ceil(Math.max(...areas.map((area) => area.right)) - left),
    height: Math.ceil(Math.max(...areas.map((area) => area.bottom)) - top),
  };
}

const windowToCapture = new URLSearchParams(location.search).get("picture");
// `get` returns null only when the parameter is absent, so an empty `?picture=` still selects
// screenshot mode. The global holds the promise itself, so a script that reads it can await the
// size.
if (windowToCapture === null) void showDesktop();
else Object.assign(globalThis, { pictured: showPicture(windowToCapture) });
