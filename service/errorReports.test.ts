/*
 * Posts error reports to a running service over HTTPS and reads them back from the requests that
 * it recorded. The endpoint's URL supplies the host name, path and key, but the connection goes to
 * the service's own address. A refused report must be absent from what is read back.
 */
import assert from "node:assert/strict";
import { request } from "node:https";
import { test } from "node:test";
import { gzipSync } from "node:zlib";
import { ERROR_REPORT_ENDPOINT } from "../src/errorReporting/errorReportSettings.shared.ts";
import { readErrorReports } from "./errorReports.ts";
import { startService } from "./service.ts";

test("accepts plain and gzipped reports with the endpoint's key, and rejects any other key", async (t) => {
  const service = await startService();
  t.after(() => service.stop());
  const { hostname: host, pathname, username: key } = new URL(ERROR_REPORT_ENDPOINT);
  const [address, port] = service.network.hosts["*.palvix.test"]!.split(":");
  const post = (sentryKey: string, body: Buffer | string, headers = {}) =>
    new Promise<number | undefined>((resolve, reject) => {
      const path = `/api${pathname}/envelope/?sentry_key=${sentryKey}`;
      // `host` is only the address to connect to; `servername` and the `host` header carry the
      // endpoint's name. `agent: false` avoids pooled connections.
      const options = { method: "POST", host: address, port, servername: host, path, agent: false };
      request({ ...options, headers: { host, ...headers }, ca: service.network.certificate }, (response) =>
        resolve(response.resume().statusCode),
      )
        .on("error", reject)
        .end(body);
    });
  // An envelope header, an item header and a payload, one per line, as `readErrorReports` pairs
  // them.
  const envelope = (message: string) => `{}\n{"type":"event"}\n${JSON.stringify({ message })}\n`;

  assert.equal(await post("somebody", envelope("refused")), 403);
  assert.equal(await post(key, envelope("plain")), 200);
  assert.equal(await post(key, gzipSync(envelope("packed")), { "content-encoding": "gzip" }), 200);
  assert.deepEqual(
    readErrorReports(service.requests).map(({ type, contents }) => [type, contents.message]),
    [
      ["event", "plain"],
      ["event", "packed"],
    ],
  );
});
