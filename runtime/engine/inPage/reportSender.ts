import { type Report, settings } from "./worldSettings.ts";

const bindings = globalThis as unknown as Record<string, (message: string) => void>;
const post = bindings[settings.report]!;
// The page must not find it.
delete bindings[settings.report];

export function report(what: Report): void {
  post(JSON.stringify(what));
}

/** Tells the main process what DevTools has no event for, or tells too late. */
export function reportOnPage(): void {
  reportMedia();
  if (window.top !== window) return;
  reportTitle();
  window.close = () => report({ type: "close" });
  document.addEventListener("fullscreenchange", () =>
    report({ type: "fullScreen", entered: document.fullscreenElement !== null }),
  );
}

function reportTitle(): void {
  let told = "";
  const tell = () => {
    if (document.title === told) return;
    told = document.title;
    report({ type: "title", title: told });
  };
  const titles = new MutationObserver(tell);
  const beginning = new MutationObserver(() => {
    if (!document.head) return;
    beginning.disconnect();
    titles.observe(document.head, { childList: true, subtree: true, characterData: true });
    tell();
  });
  beginning.observe(document, { childList: true, subtree: true });
}

function reportMedia(): void {
  const playing = new Set<EventTarget>();
  const changed = ({ type, target }: Event) => {
    if (!(target instanceof HTMLMediaElement)) return;
    if (type === "playing") playing.add(target);
    else if (target.paused || target.ended) playing.delete(target);
    const audible = [...playing].some((media) => !(media as HTMLMediaElement).muted);
    report({ type: "playing", playing: playing.size > 0, audible });
  };
  const watch = (target: EventTarget) => {
    for (const type of ["playing", "pause", "ended", "emptied", "volumechange"]) {
      target.addEventListener(type, changed, { capture: true });
    }
  };
  // Media events do not bubble, but they can be caught on their way down.
  watch(document);
  // A ring tone is often no part of the document.
  const ownPlay = HTMLMediaElement.prototype.play;
  HTMLMediaElement.prototype.play = function () {
    if (!this.isConnected) watch(this);
    return ownPlay.call(this);
  };
}
