import assert from "node:assert/strict";
import { test } from "node:test";
import { mountLoaded, SERVER_URL, type TestViewPage, tab } from "../../../testing/testViews.ts";
import { unmountServerWebContentsView } from "../unmount.ts";
import { reloadServerWebContentsView } from "./reload.ts";

const PAGE = `${SERVER_URL}notes`;

test("reloads a page by its URL if it has failed or crashed, and leaves one outside the workspace", async () => {
  const cases: Record<string, [change: (page: TestViewPage) => void, call: string]> = {
    "a page": [() => {}, "reload"],
    "a failed page": [(page) => page.fail(-101, PAGE), `load ${PAGE}`],
    "a page that broke off": [(page) => page.emit("did-fail-load", -355, "ERR", PAGE, true), `load ${PAGE}`],
    "a crashed page": [(page) => page.emit("render-process-gone", {}), `load ${PAGE}`],
    "a blank page": [(page) => page.finishLoad("about:blank"), `load ${PAGE}`],
  };
  for (const [name, [change, call]] of Object.entries(cases)) {
    const page = await mountLoaded({ url: PAGE });
    change(page);
    reloadServerWebContentsView(tab());
    assert.deepEqual(page.calls, [call], name);
    unmountServerWebContentsView(tab());
  }
});
