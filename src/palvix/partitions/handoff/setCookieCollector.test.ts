import assert from "node:assert/strict";
import { after, test } from "node:test";
import { session } from "electron";
import { stopBrowsers } from "../../../../runtime/engine/browser.ts";
import { openPage, serve } from "../../../../runtime/engine/fixture.ts";
import { listCookies } from "../../../testing/testPartitions.ts";
import { WORKSPACE_HANDOFF_EXCHANGE_PATH } from "./handoffPaths.ts";
import { MAIN_HANDOFF_MARKER_HEADER, registerSetCookieCollector } from "./setCookieCollector.ts";

after(stopBrowsers);

test("captures cookies only for the main process's marked request, and never sends the marker", async (t) => {
  const receivedMarkers: unknown[] = [];
  const server = await serve({
    "/": "<title>Workspace</title>",
    [WORKSPACE_HANDOFF_EXCHANGE_PATH]: (request, response) => {
      receivedMarkers.push(request.headers[MAIN_HANDOFF_MARKER_HEADER]);
      response.setHeader("Set-Cookie", ["one=1; Path=/", "two=2; Path=/"]).end();
    },
  });
  t.after(server.close);
  const own = session.fromPartition("collecting");
  const url = server.origin + WORKSPACE_HANDOFF_EXCHANGE_PATH;
  const captured: string[] = [];
  const { marker } = registerSetCookieCollector(own, url, captured);
  const init = { method: "POST", headers: { [MAIN_HANDOFF_MARKER_HEADER]: marker } };

  await own.fetch(url, { ...init, credentials: "include" });
  assert.deepEqual(captured.splice(0), ["one=1; Path=/", "two=2; Path=/"]);
  assert.deepEqual(await listCookies(own), []);

  const page = openPage({ session: own });
  await page.loadURL(`${server.origin}/`);
  await page.executeJavaScript(`fetch("${url}", ${JSON.stringify(init)}).then(({ status }) => status)`);
  assert.deepEqual(captured, []);
  assert.deepEqual(await listCookies(own), ["one 127.0.0.1", "two 127.0.0.1"]);
  assert.deepEqual(receivedMarkers, [undefined, undefined]);
});
