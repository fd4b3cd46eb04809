/*
 * Checks what happens to views as they are shown, moved, focused and themed. The tests mount fake
 * pages through shared helpers, act on them, and let time or pending work run before reading the
 * messages, calls and colors that were recorded. Several tests are sequences, where a step starts
 * from the state that the one before it left.
 */
import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { systemPreferences } from "electron";
import { themeControls } from "../../../runtime/shell/system/nativeTheme.ts";
import { windowControls } from "../../../runtime/shell/windows/windowControls.ts";
import {
  advanceTime,
  cookies,
  host,
  mount,
  mountLoaded,
  OTHER_SERVER_ID,
  settle,
  tab,
  VIEW_BOUNDS,
  viewOf,
} from "../../testing/testViews.ts";
import { recordObservedWorkspaceMediaState } from "../../workspaceContents/mediaOwnership.ts";
import { setActiveServerWebContentsView as activate, focusServerWebContentsView } from "./activation.ts";
import { followChromeScheme, reportWorkspaceColorScheme, subscribeChromeScheme } from "./chromeScheme.ts";
import { syncWorkspaceViewPaintPolicyFor } from "./paintPolicy.ts";
import { setServerWebContentsViewBounds } from "./placement/bounds.ts";
import { holdBackgroundThrottlingOff } from "./throttling.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

test("animates the view only when the rail is toggled, and notifies the page once per change", async (t) => {
  const page = await mountLoaded();
  activate(tab());
  const setBounds = mock.method(viewOf(), "setBounds");
  // Each row starts from the bounds of the row before. The second repeats the first, so nothing
  // moves or is sent. In the third the right edge goes from 1000 to 948 as well, which is not a
  // mere toggle of the rail. The fourth keeps that edge, but the rail was already beside the view.
  for (const [change, animates, sent] of [
    [{ x: 0, width: 1000 }, true, [false]],
    [{ x: 0, width: 1000 }, false, []],
    [{ x: 48, width: 900 }, false, [true]],
    [{ x: 97, width: 851 }, false, []],
    [{ x: 0, width: 0 }, false, []],
  ] as const) {
    setServerWebContentsViewBounds({ ...tab(), bounds: { ...VIEW_BOUNDS, ...change } });
    const options = setBounds.mock.calls.at(-1)?.arguments[1];
    assert.deepEqual([options !== undefined, page.receivedOn("workspace:rail-beside")], [animates, sent]);
    // Cleared so that the next row sees only its own messages.
    page.received.length = 0;
    await advanceTime(140);
  }
  // The last bounds had x 0, yet the page is told true: an empty width does not count as the rail
  // being gone.
  page.emit("dom-ready");
  assert.deepEqual(page.receivedOn("workspace:rail-beside"), [true], "resent to a new document");

  setServerWebContentsViewBounds({ ...tab(), bounds: VIEW_BOUNDS });
  const settings = { ...systemPreferences.getAnimationSettings(), prefersReducedMotion: true };
  t.mock.method(systemPreferences, "getAnimationSettings", () => settings);
  // The same change as in the first row, which did animate.
  setServerWebContentsViewBounds({ ...tab(), bounds: { ...VIEW_BOUNDS, x: 0, width: 1000 } });
  assert.equal(setBounds.mock.calls.at(-1)?.arguments[1], undefined, "the user prefers reduced motion");
});

test("ends at the latest bounds when they change during the rail's animation", async () => {
  await mountLoaded();
  activate(tab());
  const withoutRail = { ...VIEW_BOUNDS, x: 0, width: 1000 };
  const resized = { ...withoutRail, height: 400 };
  // The changes that follow the start of the animation: back again, back and forth, a new height,
  // and a new height that is undone.
  for (const later of [[VIEW_BOUNDS], [VIEW_BOUNDS, withoutRail], [resized], [resized, withoutRail]]) {
    setServerWebContentsViewBounds({ ...tab(), bounds: VIEW_BOUNDS });
    await advanceTime(140);
    // No time passes between these calls, so the later bounds arrive while the first change is
    // still animating.
    for (const bounds of [withoutRail, ...later]) setServerWebContentsViewBounds({ ...tab(), bounds });
    await advanceTime(140);
    assert.deepEqual(viewOf().getBounds(), later.at(-1));
  }
});

test("defers focus until the window is focused, and only focuses a view that is still active", async () => {
  const [first, second] = [await mountLoaded(), await mountLoaded({ tabId: "b" })];
  const focusWhileBlurred = async (meanwhile: () => void) => {
    host.blur();
    activate(tab());
    focusServerWebContentsView(tab());
    // This tab is not the active one, so its request is dropped and `second.calls` stays empty.
    focusServerWebContentsView(tab("b"));
    meanwhile();
    assert.deepEqual(first.calls, []);
    host.focus();
    await settle();
    return [first.calls.splice(0), second.calls];
  };
  assert.deepEqual(await focusWhileBlurred(() => {}), [["focus"], []]);
  // Switching away drops the waiting request, and coming back to the tab does not revive it.
  assert.deepEqual(await focusWhileBlurred(() => [tab("b"), tab()].forEach(activate)), [[], []]);

  focusServerWebContentsView(tab());
  // The window loses focus before the request is carried out, so it has to wait for the window's
  // return.
  host.blur();
  await settle();
  assert.deepEqual(first.calls, []);
  host.focus();
  await settle();
  assert.deepEqual(first.calls.splice(0), ["focus"]);

  focusServerWebContentsView(tab());
  // The request is still pending here, and the tab it was for is no longer active when it comes
  // up.
  activate(tab("b"));
  await settle();
  assert.deepEqual(first.calls, []);
});

test("disables throttling while held, and applies the latest policy after the last release", async () => {
  const { contents } = await mountLoaded();
  const report = (state: "meeting-active" | "meeting-inactive") => {
    recordObservedWorkspaceMediaState(contents, { state });
    syncWorkspaceViewPaintPolicyFor(contents.id);
  };
  report("meeting-active");
  const [first, second] = [holdBackgroundThrottlingOff(contents), holdBackgroundThrottlingOff(contents)];
  // With no meeting the policy allows throttling again, but the two holds keep it off until both
  // are released.
  report("meeting-inactive");
  first();
  // A second call of the same release must not count, or it would end the other hold.
  first();
  assert.equal(contents.getBackgroundThrottling(), false);
  second();
  assert.equal(contents.getBackgroundThrottling(), true);
  holdBackgroundThrottlingOff(contents)();
  assert.equal(contents.getBackgroundThrottling(), true);
});

test("takes the scheme from the active page, then its workspace's other tabs, then the OS", async (t) => {
  t.after(followChromeScheme());
  const reported: unknown[] = [];
  t.after(subscribeChromeScheme((scheme) => reported.push(scheme)));
  const dark = await mountLoaded();
  await mountLoaded({ tabId: "b" });
  const other = await mountLoaded(tab("a", OTHER_SERVER_ID));
  reportWorkspaceColorScheme(dark.contents, "dark");
  // The second tab has reported nothing and takes dark from the first, so that switch adds no
  // entry. The other workspace has no report at all, which gives null, and going back gives dark
  // again.
  for (const shown of [tab(), tab("b"), tab("a", OTHER_SERVER_ID), tab("b")]) activate(shown);
  // With the only page that reported a scheme gone, the choice falls back to the OS.
  unmountServerWebContentsView(tab());
  await settle();
  assert.deepEqual(reported, ["dark", null, "dark", null]);
  // The OS is light here, so each null reaches the page as light. The first light comes before the
  // four changes.
  assert.deepEqual(other.receivedOn("workspace:chrome-scheme"), ["light", "dark", "light", "dark", "light"]);
});

test("sets the background from the OS theme at once, then from the theme cookie", async (t) => {
  t.after(followChromeScheme());
  const readColor = () => windowControls.list()[0]?.pages.at(-1)?.backgroundColor;
  cookies.push({ value: "dark" });
  mount();
  activate(tab());
  // Read before pending work has run: the cookie says dark, but its value is not in yet, so the
  // light OS theme decides.
  assert.equal(readColor(), "#f3f3f1");
  await settle();
  assert.equal(readColor(), "#131318");

  // Without a cookie the color follows the OS theme, also when that changes while the view is
  // shown.
  cookies.length = 0;
  for (const [dark, color] of [
    [false, "#f3f3f1"],
    [true, "#131318"],
  ] as const) {
    themeControls.set({ dark });
    await settle();
    assert.equal(readColor(), color);
  }
});
