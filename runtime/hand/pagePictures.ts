import type { Page } from "../engine/page.ts";

type Show = (picture: Buffer) => void | Promise<void>;

/** What is watched by nobody is not filmed. */
const watchers = new WeakMap<Page, Set<Show>>();

/** Shows a page now and whenever it changes, until the returned function is called. */
export function watchPage(page: Page, show: Show): () => void {
  const all = watchers.get(page) ?? film(page);
  all.add(show);
  // A page at rest gives no new frame to those who come later.
  if (all.size > 1) void page.picture().then(show, () => {});
  else page.devtools.tell("Page.startScreencast", { format: "png" });
  return () => {
    all.delete(show);
    if (all.size === 0) page.devtools.tell("Page.stopScreencast");
  };
}

function film(page: Page): Set<Show> {
  const all = new Set<Show>();
  watchers.set(page, all);
  void page.isReady.then(({ devtools }) => {
    devtools.on("Page.screencastFrame", async ({ data, sessionId }) => {
      const picture = Buffer.from(data, "base64");
      // The browser sends the next one after the answer: nobody gets more than they can draw.
      await Promise.allSettled([...all].map((show) => show(picture)));
      devtools.tell("Page.screencastFrameAck", { sessionId });
    });
    // Views lie over each other; their own colour is drawn below their picture.
    devtools.tell("Emulation.setDefaultBackgroundColorOverride", { color: { r: 0, g: 0, b: 0, a: 0 } });
  });
  return all;
}
