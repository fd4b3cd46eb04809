/*
 * Runs the readiness probe in a page and checks both its answer and the time it took. The
 * documents are loaded one after another into one shared page. The probe's clock and timers are
 * replaced, so that a wait of 12 seconds passes at once.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import "electron";
import { openPage } from "../../../runtime/engine/fixture.ts";
import { READINESS_PROBE } from "./launchSplashProbe.ts";

const page = openPage();
after(() => page.close());

/** Runs the probe on a fake clock that skips ahead to each timer. Evaluates to [result, elapsed ms]. */
const PROBE_WITH_FAKE_CLOCK = /* js */ `(async () => {
  let time = 0;
  const performance = { now: () => time };
  const setTimeout = (run, delay) => queueMicrotask(() => run((time += delay)));
  return [await ${READINESS_PROBE}, time];
})()`;

/**
 * Makes elements fill the viewport, so the probe's sample points hit them and not the bare body,
 * which does not count as content.
 */
const STYLE = "<style>body { margin: 0 } body * { display: block; width: 100%; height: 100vh }</style>";

/**
 * The fake clock advances by 50 ms per poll. Content seen at 0 is accepted at 100, and a rendered
 * page without content at 3500. The timeout needs more than 12,000 ms, so it comes one poll later,
 * at 12,050.
 */
const documents: [what: string, isRendered: boolean, body: string, answer: string, afterMs: number][] = [
  ["text", true, "<main>Inbox</main>", "ready", 100],
  ["a canvas", true, "<canvas></canvas>", "ready", 100],
  ["a row that is covered by its link", true, "<div><a></a>Inbox</div>", "ready", 100],
  ["only empty elements", true, "<div><button> </button></div>", "ready", 3500],
  ["the empty app shell", true, "<div id=zorbel-app-shell>Loading</div>", "ready", 3500],
  ["an error page", false, "<main>Bad Gateway</main>", "timeout", 12_050],
];
for (const [what, isRendered, body, ...expected] of documents) {
  test(`the readiness probe's result and timing for a page with ${what}`, async () => {
    const html = `<!doctype html><html data-zorbel-app-rendered="${isRendered}">${STYLE}${body}`;
    await page.loadURL(`data:text/html,${encodeURIComponent(html)}`);
    assert.deepEqual(await page.executeJavaScript(PROBE_WITH_FAKE_CLOCK), expected);
  });
}
