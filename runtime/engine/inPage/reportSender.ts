import { watchWebAudio } from "./webAudioMeter.ts";
import { type Report, settings } from "./worldSettings.ts";

const bindings = globalThis as unknown as Record<string, (message: string) => void>;
const post = bindings[settings.report]!;
// Hide the binding from page scripts.
delete bindings[settings.report];

export function report(what: Report): void {
  post(JSON.stringify(what));
}

/** Reports the changes that the DevTools Protocol has no event for, or reports too late. */
export function reportOnPage(): void {
  reportMedia();
  reportContextMenus();
  if (window.top !== window) return;
  reportTitle();
  reportBeforeUnloadHandler();
  window.close = () => report({ type: "close" });
  reportWindowMoves();
  document.addEventListener("fullscreenchange", () =>
    report({ type: "fullScreen", entered: document.fullscreenElement !== null }),
  );
}

/** Chromium ignores these calls while its size and position are emulated. */
function reportWindowMoves(): void {
  window.moveTo = (x, y) => report({ type: "bounds", bounds: { x, y } });
  window.resizeTo = (width, height) => report({ type: "bounds", bounds: { width, height } });
  window.moveBy = (x, y) => window.moveTo(screenX + x, screenY + y);
  window.resizeBy = (x, y) => window.resizeTo(outerWidth + x, outerHeight + y);
  // Chromium adds the frame of its own headless window.
  Object.defineProperty(window, "outerHeight", { get: () => innerHeight, configurable: true });
}

function reportContextMenus(): void {
  const { setTimeout } = window;
  const onContextMenu = (event: MouseEvent) => {
    // Deferred until the page's own listeners have had their chance to cancel the event.
    setTimeout(() => {
      if (!event.isTrusted || event.defaultPrevented) return;
      // Chromium names no button if a key has opened the menu.
      const source = event.button === -1 ? "keyboard" : "mouse";
      report({ type: "contextMenu", x: event.clientX, y: event.clientY, source });
    });
  };
  window.addEventListener("contextmenu", onContextMenu, { capture: true });
}

function reportTitle(): void {
  let lastTitle = "";
  const reportIfChanged = () => {
    if (document.title === lastTitle) return;
    lastTitle = document.title;
    report({ type: "title", title: lastTitle });
  };
  const titles = new MutationObserver(reportIfChanged);
  const beginning = new MutationObserver(() => {
    if (!document.head) return;
    beginning.disconnect();
    titles.observe(document.head, { childList: true, subtree: true, characterData: true });
    reportIfChanged();
  });
  beginning.observe(document, { childList: true, subtree: true });
  // A same-origin popup replaces its initial document but keeps this window, so this script does not run again.
  window.addEventListener("DOMContentLoaded", () => {
    titles.observe(document.head ?? document, { childList: true, subtree: true, characterData: true });
    reportIfChanged();
  });
}

function reportBeforeUnloadHandler(): void {
  const { addEventListener } = EventTarget.prototype;
  window.addEventListener = function (this: EventTarget | undefined, ...args: [string, EventListener]) {
    if (args[0] === "beforeunload") report({ type: "beforeUnloadHandler" });
    addEventListener.apply(this ?? window, args);
  } as typeof addEventListener;
  const handler = Object.getOwnPropertyDescriptor(window, "onbeforeunload")!;
  Object.defineProperty(window, "onbeforeunload", {
    ...handler,
    set(listener) {
      report({ type: "beforeUnloadHandler" });
      handler.set!.call(window, listener);
    },
  });
}

function reportMedia(): void {
  const playing = new Set<EventTarget>();
  let isWebAudioAudible = false;
  const reportPlaying = () => {
    const audible = isWebAudioAudible || [...playing].some((media) => !(media as HTMLMediaElement).muted);
    report({ type: "playing", players: playing.size, audible });
  };
  watchWebAudio((isAudible) => {
    isWebAudioAudible = isAudible;
    reportPlaying();
  });
  const changed = ({ type, target }: Event) => {
    if (!(target instanceof HTMLMediaElement)) return;
    if (type === "playing") playing.add(target);
    else if (target.paused || target.ended) playing.delete(target);
    reportPlaying();
  };
  const watch = (target: EventTarget) => {
    for (const type of ["playing", "pause", "ended", "emptied", "volumechange"]) {
      target.addEventListener(type, changed, { capture: true });
    }
  };
  // Media events do not bubble, so they are caught in the capture phase.
  watch(document);
  // Detached elements, such as a ring tone made with `new Audio()`, need their own listeners.
  const ownPlay = HTMLMediaElement.prototype.play;
  HTMLMediaElement.prototype.play = function () {
    if (!this.isConnected) watch(this);
    return ownPlay.call(this);
  };
}
