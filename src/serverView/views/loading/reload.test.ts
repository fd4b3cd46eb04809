/*
 * Checks which way a reload takes for pages in different states: the browser's own `reload`, or a
 * fresh load of the remembered URL. A table pairs each state with the single call expected on the
 * page.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { mountLoaded, SERVER_URL, type TestViewPage, tab } from "../../../testing/testViews.ts";
import { notePageLeaving } from "../../../workspaceContents/pageState.ts";
import { unmountServerWebContentsView } from "../unmount.ts";
import { reloadServerWebContentsView } from "./reload.ts";

const PAGE = `${SERVER_URL}notes`;

function sendForm(page: TestViewPage): void {
  notePageLeaving(page.contents, true);
  page.startNavigation(PAGE);
  page.finishLoad(PAGE);
}

test("reloads a page by its URL if a reload could send a form again, and leaves one outside the workspace", async () => {
  const cases: Record<string, [change: (page: TestViewPage) => void, call: string]> = {
    "a page": [() => {}, "reload"],
    "a failed page": [(page) => page.fail(-101, PAGE), `load ${PAGE}`],
    "a crashed page": [({ contents }) => Object.assign(contents, { isCrashed: () => true }), `load ${PAGE}`],
    "the answer to a form": [sendForm, `load ${PAGE}`],
    "the answer to a form, after a click on a link to a heading": [
      (page) => {
        sendForm(page);
        // The fragment is cut off before loading: `notes#heading` becomes `notes`. With it,
        // `loadURL` would only scroll within the old document.
        page.url = `${PAGE}#heading`;
      },
      `load ${PAGE}`,
    ],
    "a blank page": [(page) => page.finishLoad("about:blank"), `load ${PAGE}`],
  };
  for (const [name, [change, call]] of Object.entries(cases)) {
    const page = await mountLoaded({ url: PAGE });
    change(page);
    reloadServerWebContentsView(tab());
    assert.deepEqual(page.calls, [call], name);
    // Without this, the next case would reuse the live view along with the state set up here.
    unmountServerWebContentsView(tab());
  }
});
