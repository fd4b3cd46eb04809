import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { themeControls } from "../../../runtime/shell/nativeTheme.ts";
import { windowControls } from "../../../runtime/shell/windowControls.ts";
import {
  cookies,
  host,
  mount,
  mountLoaded,
  OTHER_SERVER_ID,
  PLACE,
  settle,
  tab,
  viewOf,
} from "../../testing/testViews.ts";
import { recordObservedWorkspaceMediaState } from "../../workspaceContents/mediaOwnership.ts";
import { setActiveServerWebContentsView as activate } from "./activation.ts";
import { setServerWebContentsViewBounds } from "./bounds.ts";
import { followChromeScheme, reportWorkspaceColorScheme, subscribeChromeScheme } from "./chromeScheme.ts";
import { focusServerWebContentsView } from "./focus.ts";
import { syncWorkspaceViewPaintPolicyFor } from "./paintPolicy.ts";
import { holdBackgroundThrottlingOff } from "./throttling.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

test("only the rail's coming and going slides the view, and the page hears of it once", async () => {
  const page = await mountLoaded();
  const setBounds = mock.method(viewOf(), "setBounds");
  for (const [change, slides, told] of [
    [{ x: 0, width: 1000 }, true, [false]],
    [{ x: 0, width: 1000 }, false, []],
    [{ x: 48, width: 900 }, false, [true]],
    [{ x: 97, width: 851 }, false, []],
    [{ x: 0, width: 0 }, false, []],
  ] as const) {
    setServerWebContentsViewBounds({ ...tab(), bounds: { ...PLACE, ...change } });
    const options = setBounds.mock.calls.at(-1)?.arguments[1];
    assert.deepEqual([options !== undefined, page.receivedOn("workspace:rail-beside")], [slides, told]);
    page.received.length = 0;
  }
  page.emit("dom-ready");
  assert.deepEqual(page.receivedOn("workspace:rail-beside"), [true], "a new document is told again");
});

test("the keyboard waits for the window, and goes to no view but the one that is still shown", async () => {
  const [first, second] = [await mountLoaded(), await mountLoaded({ tabId: "b" })];
  const focusFromBehind = (meanwhile: () => void) => {
    host.blur();
    activate(tab());
    focusServerWebContentsView(tab());
    focusServerWebContentsView(tab("b"));
    meanwhile();
    assert.deepEqual(first.calls, []);
    host.focus();
    return [first.calls.splice(0), second.calls];
  };
  assert.deepEqual(
    focusFromBehind(() => {}),
    [["focus"], []],
  );
  assert.deepEqual(
    focusFromBehind(() => [tab("b"), tab()].forEach(activate)),
    [[], []],
  );

  focusServerWebContentsView(tab());
  activate(tab("b"));
  await settle();
  assert.deepEqual(first.calls, []);
});

test("a hold keeps a page at full rate, and what the policy wanted meanwhile holds after the last one", async () => {
  const { contents } = await mountLoaded();
  const report = (state: "meeting-active" | "meeting-inactive") => {
    recordObservedWorkspaceMediaState(contents, { state });
    syncWorkspaceViewPaintPolicyFor(contents.id);
  };
  report("meeting-active");
  const [first, second] = [holdBackgroundThrottlingOff(contents), holdBackgroundThrottlingOff(contents)];
  report("meeting-inactive");
  first();
  first();
  assert.equal(contents.getBackgroundThrottling(), false);
  second();
  assert.equal(contents.getBackgroundThrottling(), true);
  holdBackgroundThrottlingOff(contents)();
  assert.equal(contents.getBackgroundThrottling(), true);
});

test("the scheme is the shown page's, else that of its workspace's other tabs, else the system's", async (t) => {
  t.after(followChromeScheme());
  const reported: unknown[] = [];
  t.after(subscribeChromeScheme((scheme) => reported.push(scheme)));
  const dark = await mountLoaded();
  await mountLoaded({ tabId: "b" });
  const other = await mountLoaded(tab("a", OTHER_SERVER_ID));
  reportWorkspaceColorScheme(dark.contents, "dark");
  for (const shown of [tab(), tab("b"), tab("a", OTHER_SERVER_ID), tab("b")]) activate(shown);
  unmountServerWebContentsView(tab());
  await settle();
  assert.deepEqual(reported, ["dark", null, "dark", null]);
  assert.deepEqual(other.receivedOn("workspace:chrome-scheme"), ["light", "dark", "light", "dark", "light"]);
});

test("a view has the system's colour at once, and its workspace's as soon as that is known", async (t) => {
  t.after(followChromeScheme());
  const readColor = () => windowControls.list()[0]?.pages.at(-1)?.backgroundColor;
  cookies.push({ value: "dark" });
  mount();
  activate(tab());
  assert.equal(readColor(), "#f3f3f1");
  await settle();
  assert.equal(readColor(), "#131318");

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
