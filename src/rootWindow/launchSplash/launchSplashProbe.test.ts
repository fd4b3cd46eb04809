import assert from "node:assert/strict";
import { after, test } from "node:test";
import "electron";
import { openPage } from "../../../runtime/engine/fixture.ts";
import { READINESS_PROBE } from "./launchSplashProbe.ts";

const page = openPage();
after(() => page.close());

/** Its answer and the time that it took, on a clock that jumps from one timer to the next. */
const PROBE_IN_NO_TIME = /* js */ `(async () => {
  let time = 0;
  const performance = { now: () => time };
  const setTimeout = (run, delay) => queueMicrotask(() => run((time += delay)));
  return [await ${READINESS_PROBE}, time];
})()`;

const STYLE = "<style>body { margin: 0 } body * { display: block; width: 100%; height: 100vh }</style>";

const documents: [what: string, isRendered: boolean, body: string, answer: string, afterMs: number][] = [
  ["text", true, "<main>Inbox</main>", "ready", 100],
  ["a picture", true, "<canvas></canvas>", "ready", 100],
  ["a row that is covered by its link", true, "<div><a></a>Inbox</div>", "ready", 100],
  ["blank boxes", true, "<div><button> </button></div>", "ready", 3500],
  ["its empty shell", true, "<div id=zorbel-app-shell>Loading</div>", "ready", 3500],
  ["an error page", false, "<main>Bad Gateway</main>", "timeout", 12_050],
];
for (const [what, isRendered, body, ...expected] of documents) {
  test(`the probe of a workspace that shows ${what}`, async () => {
    const html = `<!doctype html><html data-zorbel-app-rendered="${isRendered}">${STYLE}${body}`;
    await page.loadURL(`data:text/html,${encodeURIComponent(html)}`);
    assert.deepEqual(await page.executeJavaScript(PROBE_IN_NO_TIME), expected);
  });
}
