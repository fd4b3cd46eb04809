import assert from "node:assert/strict";
import { test } from "node:test";
import { rememberWindowState } from "../../../rootWindow/windowState.ts";
import { rootWindowStateAtom, setRootWindowState } from "../../../state/settings/settings.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { advanceTime, host, mountLoaded, tab, VIEW_BOUNDS, viewOf } from "../../../testing/testViews.ts";
import { unmountServerWebContentsView } from "../unmount.ts";

test("closing a tab in HTML full screen ends the full screen, unless the window was in it before", async (t) => {
  t.after(rememberWindowState(host));
  for (const fullscreen of [true, false]) {
    setRootWindowState({ ...desktopStore.get(rootWindowStateAtom), fullscreen });
    host.setFullScreen(fullscreen);
    await advanceTime(1);
    const page = await mountLoaded();
    page.emit("enter-html-full-screen");
    await advanceTime(1);
    assert.equal(host.isFullScreen(), true);
    unmountServerWebContentsView(tab());
    await advanceTime(1);
    assert.equal(host.isFullScreen(), fullscreen);
  }
});

test("a page leaves HTML full screen when its window does", async () => {
  const page = await mountLoaded();
  const scripts: string[] = [];
  page.runScript = (code) => scripts.push(code);
  page.emit("enter-html-full-screen");
  await advanceTime(1);
  assert.notDeepEqual(viewOf().getBounds(), VIEW_BOUNDS);
  host.setFullScreen(false);
  await advanceTime(1);
  assert.deepEqual(viewOf().getBounds(), VIEW_BOUNDS);
  assert.match(scripts.join(), /exitFullscreen/);
});
