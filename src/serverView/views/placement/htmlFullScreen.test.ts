/*
 * Drives the full screen tracking through page events, the window and the active tab, then checks
 * the window state and the view's bounds. The first test covers the window's side, the second the
 * page's. Time is advanced after each step so that its effects have arrived before the next one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { rememberWindowState } from "../../../rootWindow/windowState.ts";
import { rootWindowStateAtom, setRootWindowState } from "../../../state/settings/settings.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { advanceTime, host, mountLoaded, tab, VIEW_BOUNDS, viewOf } from "../../../testing/testViews.ts";
import { setActiveServerWebContentsView } from "../activation.ts";
import { unmountServerWebContentsView } from "../unmount.ts";

test("closing a tab in HTML full screen ends the full screen, unless the window was in it before", async (t) => {
  t.after(rememberWindowState(host));
  await mountLoaded({ tabId: "next" });
  for (const fullscreen of [true, false]) {
    // The root page may show the next tab before it unmounts the closed one.
    for (const isNextShownFirst of [true, false]) {
      setRootWindowState({ ...desktopStore.get(rootWindowStateAtom), fullscreen });
      host.setFullScreen(fullscreen);
      await advanceTime(1);
      const page = await mountLoaded();
      setActiveServerWebContentsView(tab());
      page.emit("enter-html-full-screen");
      await advanceTime(1);
      assert.equal(host.isFullScreen(), true);
      // Showing the next tab ends the full screen through the active workspace subscription, which
      // also forgets the entry. Without it, the unmount has to end the full screen.
      if (isNextShownFirst) setActiveServerWebContentsView(tab("next"));
      unmountServerWebContentsView(tab());
      await advanceTime(1);
      assert.equal(host.isFullScreen(), fullscreen);
    }
  }
});

test("a page leaves HTML full screen when its window does, or when another tab is shown", async () => {
  const page = await mountLoaded();
  await mountLoaded({ tabId: "other" });
  for (const leave of [() => host.setFullScreen(false), () => setActiveServerWebContentsView(tab("other"))]) {
    setActiveServerWebContentsView(tab());
    const scripts: string[] = [];
    page.runScript = (code) => scripts.push(code);
    page.emit("enter-html-full-screen");
    await advanceTime(1);
    // Without this check, the later comparison would also pass if the view had never covered the
    // window.
    assert.notDeepEqual(viewOf().getBounds(), VIEW_BOUNDS);
    leave();
    await advanceTime(1);
    assert.deepEqual(viewOf().getBounds(), VIEW_BOUNDS);
    assert.match(scripts.join(), /exitFullscreen/);
    // The page's own event comes after the tracking has already restored the bounds and forgotten
    // the entry, so it has nothing left to place.
    page.emit("leave-html-full-screen");
    await advanceTime(1);
  }
});
