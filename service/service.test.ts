/*
 * Runs the real service once for all tests and talks to it over HTTPS on the local machine. get()
 * connects to the mapped address but names the workspace's host, so certificate checks and routing
 * work as they do for real host names. The tests share one service and its request log, so each
 * one removes its faults or goes online again before it ends.
 */
import assert from "node:assert/strict";
import { type RequestOptions, request } from "node:https";
import { after, before, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { PALVIX_CLIENT_ID } from "../src/palvixProtocol/clientRegistration.shared.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Fault } from "./faults.ts";
import { getSampleContents } from "./sampleContent.ts";
import { type Service, startService } from "./service.ts";
import { API_PATHS } from "./sites.ts";
import { MARA } from "./users.ts";
import { WORKSPACES, workspaceUrl } from "./workspaces.ts";

const [workspace] = WORKSPACES;
const host = new URL(workspaceUrl(workspace!)).hostname;
let service: Service;

before(async () => {
  service = await startService();
});
after(() => service.stop());

/** Sends a request as the application does: through the host mapping, trusting only the run's certificate. */
function get(
  path: string,
  options: RequestOptions = {},
  sentBody?: string,
): Promise<{ status?: number; body: string }> {
  const [address, port] = service.network.hosts["*.palvix.test"]!.split(":");
  return new Promise((resolve, reject) => {
    // `options` comes last and replaces whole fields: a caller that passes its own `headers` must
    // include `host` again. Without a shared agent, each call opens its own connection.
    const outgoing = request(
      {
        host: address,
        port,
        servername: host,
        path,
        headers: { host },
        ca: service.network.certificate,
        agent: false,
        ...options,
      },
      (response) => {
        let body = "";
        response.setEncoding("utf8").on("data", (part) => {
          body += part;
        });
        response.on("end", () => resolve({ status: response.statusCode, body }));
        // Once the headers have arrived, a broken connection is reported here and not on the
        // request. The "truncate" fault depends on it.
        response.on("error", reject);
      },
    );
    outgoing.on("error", reject).end(sentBody);
  });
}

test("serves a workspace's page and assets over a self-signed certificate that clients must trust", async () => {
  const { status, body } = await get("/login");
  assert.equal(status, 200);
  assert.match(body, new RegExp(`<title>Sign in to ${workspace!.name}</title>`));
  for (const asset of ["workspace.js", "workspace.css", "logo.svg"]) {
    assert.equal((await get(`/assets/${asset}`)).status, 200, asset);
  }
  await assert.rejects(get("/login", { ca: undefined }), /self-signed certificate/);
  // Holds because this test runs first, and its first request is the one for the sign-in page.
  assert.equal(service.requests[0]?.url, `https://${host}/login`);
});

test("serves each outside page that the sample content links to", async () => {
  const content = JSON.stringify(WORKSPACES.map((one) => getSampleContents(one, MARA.name)));
  // The pattern stops at the bracket that closes a "[label](url)" link, and the Set drops repeated
  // addresses.
  const outside = new Set(content.match(/https:\/\/www\.[^)]+/g));
  assert.equal(outside.size, 2);
  for (const url of outside) {
    const { hostname, pathname } = new URL(url);
    assert.ok(hostname in service.network.hosts, hostname);
    assert.equal((await get(pathname, { headers: { host: hostname } })).status, 200, url);
  }
});

test("a fault affects only its host and path, and only until it is removed", async () => {
  const faults: [Fault, RegExp][] = [
    [{ kind: "reset" }, /ECONNRESET/],
    [{ kind: "truncate" }, /aborted/],
  ];
  for (const [fault, error] of faults) {
    const undo = service.injectFault({ host, path: "/start" }, fault);
    await assert.rejects(get("/start"), error);
    assert.equal((await get("/login")).status, 200);
    undo();
    assert.equal((await get("/start")).status, 200);
  }
  const undo = service.injectFault({ host }, { kind: "respond", status: 503, body: "Down for a moment" });
  assert.deepEqual(await get("/"), { status: 503, body: "Down for a moment" });
  undo();
});

test("a lost, stalled or oversized answer comes after the request was carried out", async () => {
  const { refreshToken: refresh_token, userHash } = await service.signIn(MARA.userHash);
  const { rotations } = service.authority;
  const headers = { host: DEVELOPMENT_ROOT, "content-type": "application/json", "x-user": userHash };
  const body = JSON.stringify({ client_id: PALVIX_CLIENT_ID, grant_type: "refresh_token", refresh_token });
  const refresh = () => get(API_PATHS.refresh, { method: "POST", headers }, body);
  const injectOnce = (fault: Fault) => service.injectFault({ path: API_PATHS.refresh, times: 1 }, fault);

  injectOnce({ kind: "refuse", status: 429, retryAfterSeconds: 2 });
  // A refused request is not carried out, so no rotation has been recorded yet.
  assert.deepEqual([(await refresh()).status, rotations.length], [429, 0]);
  injectOnce({ kind: "lose-answer" });
  await assert.rejects(refresh(), /ECONNRESET/);
  injectOnce({ kind: "oversized" });
  assert.ok((await refresh()).body.length > 1024 * 1024);

  const release = injectOnce({ kind: "stall", afterActing: true });
  const stalled = refresh();
  // The lost, the oversized and the stalled request each add one rotation. The third shows that
  // the stalled one has been carried out while its answer is still held back.
  while (rotations.length < 3) await nextTurn();
  const overtaking = refresh();
  // Each call resolves to its own object, so equality means that the later request finished first.
  assert.equal(await Promise.race([stalled, overtaking]), await overtaking);
  release();
  assert.equal((await stalled).status, 200);
});

test("refuses connections while offline, then listens on the same port again", async () => {
  const goOnline = await service.goOffline();
  await assert.rejects(get("/"), /ECONNREFUSED/);
  // The port has to stay the same, because `network.hosts` still maps the hosts to it.
  await goOnline();
  assert.equal((await get("/login")).status, 200);
});
